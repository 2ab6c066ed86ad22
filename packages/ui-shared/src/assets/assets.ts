import login from './login-assets.json' with { type: 'json' }
import shell from './shell-assets.json' with { type: 'json' }

export interface AssetManifestEntry {
  readonly file: string
  /** The size at which it is drawn, in pixels of the page. */
  readonly width: number
  readonly height: number
}

export type ShellAssetName = keyof typeof shell
export type LoginAssetName = keyof typeof login

const lookup =
  <K extends string>(folder: string, manifest: Readonly<Record<K, AssetManifestEntry>>) =>
  (name: K) => {
    const entry = manifest[name]
    return { ...entry, src: `./${folder}/${entry.file}` }
  }

export const shellAsset = lookup<ShellAssetName>('shell-assets', shell)
export const loginAsset = lookup<LoginAssetName>('login-assets', login)

const listOf = <K extends string>(
  folder: string,
  manifest: Readonly<Record<K, AssetManifestEntry>>,
) =>
  (Object.keys(manifest) as K[]).map((name) => {
    const { file, width, height } = manifest[name]
    return { name, path: `${folder}/${file}`, width, height }
  })

/** Every picture of both folders, for those who make the files. */
export const assets = [...listOf('shell-assets', shell), ...listOf('login-assets', login)]

/** Every picture's path beside the page: the window may load these and no others. */
export const assetFiles: readonly string[] = assets.map(({ path }) => path)
