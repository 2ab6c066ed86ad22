import './profile-avatar.css'

interface ProfileAvatarProps {
  url?: string
  /** Without a picture it is an empty disc, or shows how this begins. */
  name?: string
  size: number
  /** It is round without one. */
  radius?: number
}

/** A person's picture. It says nothing that the name beside it doesn't. */
export const ProfileAvatar = ({ url, name = '', size, radius }: ProfileAvatarProps) => (
  <span
    className="avatar"
    aria-hidden
    style={{ inlineSize: size, blockSize: size, borderRadius: radius }}
  >
    {url ? <img src={url} alt="" draggable={false} loading="lazy" /> : [...name][0]}
  </span>
)
