const MIB = 1024 * 1024

/** Objects that are sealed whole: pictures, voices, covers. */
export const FILE_MAX_BYTES = 25 * MIB
export const FILE_TRANSFER_MAX_BYTES = 100 * MIB
export const VIDEO_MAX_BYTES = 100 * MIB
/** A larger file travels in pieces of this size, and a video always does. */
export const MEDIA_CHUNK_BYTES = 8 * MIB
export const THUMBNAIL_MAX_BYTES = MIB
export const ALBUM_UPLOAD_CONCURRENCY = 2
export const ALBUM_DOWNLOAD_CONCURRENCY = 2
/** What seals an object makes it longer by these. */
export const SEAL_BYTES = 16
