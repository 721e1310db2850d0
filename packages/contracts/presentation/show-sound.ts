/** Where the sound of a slide show can be switched: the main program, the stream's, or the owner of a physical output's sound. */
export const isShowSoundSurface = (surface: string): boolean =>
  /^(?:program|stream-program|physical-audio:physical-[1-4]:\d+)$/.test(surface)
