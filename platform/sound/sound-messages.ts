/** Page: asks where the file lies into which it wrote a mark. */
export const SOUND_FILE_CHANNEL = 'sound:file'

/** To pages: outputs have come or gone, the sound server has gone, or it is back and all sound has to begin anew. */
export const SOUND_OUTPUTS_CHANNEL = 'sound:outputs'
export type SoundOutputsNews = 'changed' | 'lost' | 'returned'

/** To pages: milliseconds from the moment when a film's picture is due to its light on the audience's display. */
export const PICTURE_DELAY_CHANNEL = 'sound:picture-delay'
