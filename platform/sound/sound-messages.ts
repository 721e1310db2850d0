/** Page: asks where the file lies into which it wrote a mark. */
export const SOUND_FILE_CHANNEL = 'sound:file'
