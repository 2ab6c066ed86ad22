/** Files by URL. The folders end in a slash. */
export interface AvatarFileSystem {
  readonly documentDirectory: string
  readonly cacheDirectory: string
  getInfoAsync(
    uri: string,
  ): Promise<{ exists: false } | { exists: true; isDirectory: boolean; size: number }>
  /** With those above it. */
  makeDirectoryAsync(uri: string): Promise<void>
  copyAsync(paths: { from: string; to: string }): Promise<void>
  moveAsync(paths: { from: string; to: string }): Promise<void>
  /** Whatever is there. */
  deleteAsync(uri: string): Promise<void>
  readDirectoryAsync(uri: string): Promise<string[]>
  createDownloadResumable(
    url: string,
    uri: string,
  ): { downloadAsync(): Promise<{ status: number }>; cancelAsync(): Promise<void> }
}

export async function isUsable(files: AvatarFileSystem, uri: string): Promise<boolean> {
  const info = await files.getInfoAsync(uri)
  return info.exists && !info.isDirectory && info.size > 0
}
