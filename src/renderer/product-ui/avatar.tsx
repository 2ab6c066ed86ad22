import './avatar.css'

interface AvatarProps {
  /** Without a picture it is an empty disc. */
  url?: string
  size: number
}

/** A person's picture. It says nothing that the name beside it doesn't. */
export const Avatar = ({ url, size }: AvatarProps) => (
  <span className="avatar" aria-hidden style={{ inlineSize: size, blockSize: size }}>
    {url && <img src={url} alt="" draggable={false} loading="lazy" />}
  </span>
)
