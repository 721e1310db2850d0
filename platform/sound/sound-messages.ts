/** Page: asks where the file lies into which it wrote a mark. */
export const SOUND_FILE_CHANNEL = 'sound:file'

/**
 * To pages: devices have come or gone, a recording is silent because its device has gone, the sound server has gone, or it is back
 * and all sound has to begin anew.
 */
export const SOUND_OUTPUTS_CHANNEL = 'sound:outputs'
export type SoundOutputsNews = 'changed' | 'silenced' | 'lost' | 'returned'

/** To pages: milliseconds from the moment when a film's picture is due to its light on the audience's display. */
export const PICTURE_DELAY_CHANNEL = 'sound:picture-delay'

/** Page: asks what lists of outputs call the system's choice. */
export const USUAL_OUTPUT = 'sound:usual'

/** Page: tells when it begins and ends to open something on a device that was chosen by name. */
export const BEGIN_BY_NAME = 'sound:by-name:begin'
export const END_BY_NAME = 'sound:by-name:end'

/** Page: asks for an output that plays on some channels of a device, and gives it back. */
export const OPEN_CHANNELS = 'sound:channels:open'
export const CLOSE_CHANNELS = 'sound:channels:close'
