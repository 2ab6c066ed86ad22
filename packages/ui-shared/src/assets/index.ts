/** The pictures that lie beside a page, by name. */
export {
  assetFiles,
  assets,
  type LoginAssetName,
  loginAsset,
  type ShellAssetName,
  shellAsset,
} from './assets.ts'
