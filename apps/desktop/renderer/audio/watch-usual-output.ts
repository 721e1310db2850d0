import type { PageOutputs } from '#platform/sound/page-outputs.ts'

type SoundingWindow = Pick<Window, 'navigator'> & { readonly lyrSound: Pick<PageOutputs, 'usualOutput'> }

/** Tells the name of each other device that the computer chooses for its sound. */
export function watchUsualOutput({ navigator, lyrSound }: SoundingWindow, tell: (title: string) => void): () => void {
  let present: string | undefined

  async function look(): Promise<void> {
    const { title, twin } = await lyrSound.usualOutput()
    const place = `${twin} ${title}`
    // While the sound server starts anew there is none.
    if (!title || place === present) return
    if (present !== undefined) tell(title)
    present = place
  }
  // Without a sound server there is nothing to tell.
  const follow = () => void look().catch(() => undefined)
  follow()
  navigator.mediaDevices?.addEventListener('devicechange', follow)
  return () => navigator.mediaDevices?.removeEventListener('devicechange', follow)
}
