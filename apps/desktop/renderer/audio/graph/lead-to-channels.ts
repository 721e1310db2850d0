/** Brings a sound to some channels of its graph's device, counted from 1; all others stay silent. */
export function leadToChannels(sound: AudioNode, channels: readonly number[]): AudioNode {
  const { context } = sound
  const { destination } = context
  const width = Math.max(2, ...channels)
  if (destination.maxChannelCount < width) throw new Error('На выбранном устройстве недостаточно выходных каналов.')
  destination.channelCount = width
  destination.channelInterpretation = 'discrete'

  const merger = context.createChannelMerger(width)
  const [left = 1, right] = channels
  if (right === undefined) {
    const folded = new GainNode(context, { channelCount: 1, channelCountMode: 'explicit', channelInterpretation: 'speakers' })
    sound.connect(folded).connect(merger, 0, left - 1)
  } else {
    const splitter = context.createChannelSplitter(2)
    sound.connect(splitter)
    splitter.connect(merger, 0, left - 1)
    splitter.connect(merger, 1, right - 1)
  }
  return merger
}
