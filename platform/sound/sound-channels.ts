import { isListOf, isText, isWholeNumberFrom } from '#contracts/core/shape.ts'
import { hasComponent } from '#native/load-component.ts'
import { loadSoundOutputs } from '#native/sound-outputs/index.ts'
import type { Channels, Unsubscribe } from '../shell.ts'
import { BEGIN_BY_NAME, CLOSE_CHANNELS, END_BY_NAME, OPEN_CHANNELS, USUAL_OUTPUT } from './sound-messages.ts'

const isCount = isWholeNumberFrom(0)
const isChannels = isListOf(isWholeNumberFrom(1))

/** Lets pages play on some channels of a device alone. What a page has open ends with it. */
export function answerSoundChannels(channels: Pick<Channels, 'handle' | 'on'>): void {
  if (!hasComponent('lyr_sound_outputs')) return
  const outputs = loadSoundOutputs()
  const endings = new Map<string, readonly Unsubscribe[]>()

  function close(name: string): void {
    for (const end of endings.get(name) ?? []) end()
    if (endings.delete(name)) outputs.closeChannels(name)
  }

  channels.handle(USUAL_OUTPUT, () => outputs.usual())
  channels.handle(BEGIN_BY_NAME, () => outputs.beginByName())
  channels.handle(END_BY_NAME, async (_, playback, recording, output, twin) => {
    if (!isCount(playback) || !isCount(recording)) return
    await outputs.endByName(playback, recording, isText(output) ? output : '', isCount(twin) ? twin : 0)
  })
  channels.handle(OPEN_CHANNELS, async ({ page }, device, twin, wanted) => {
    if (!isText(device) || !isCount(twin) || !isChannels(wanted)) throw new Error('AUDIO_CHANNELS_INVALID')
    const output = await outputs.openChannels(device, twin, wanted)
    if (!output) return null
    const end = () => close(output.name)
    endings.set(output.name, [page.on('render-process-gone', end), page.on('destroyed', end)])
    if (page.isDestroyed()) end()
    return output
  })
  channels.on(CLOSE_CHANNELS, (_, name) => close(String(name)))
}
