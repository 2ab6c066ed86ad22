/** The pictures that lie beside a page, by name. */
export {
  type AssetManifestEntry,
  assetFiles,
  assets,
  type LoginAssetName,
  loginAsset,
  type ShellAssetName,
  shellAsset,
} from './assets.ts'
