/** A filter by which one channel goes to both sides as loud as it is: by itself, the decoder would make it quieter. */
export const BOTH_SIDES = 'aformat=channel_layouts=mono|stereo,pan=stereo|FL=FL+FC|FR=FR+FC'
