import { followStandstills } from './follow-standstills.ts'

/**
 * The sound of a microphone or camera. What piles up in the browser while the graph stands still would stay as a delay: then it is
 * connected anew.
 */
export function createStreamSource(context: AudioContext, stream: MediaStream) {
  const node = context.createGain()
  const connect = () => {
    const source = context.createMediaStreamSource(stream)
    source.connect(node)
    return source
  }
  let source = connect()
  const endWatch = followStandstills(context, () => {
    source.disconnect()
    source = connect()
  })

  return {
    node,
    close(): void {
      endWatch()
      source.disconnect()
    },
  }
}

export type StreamSource = ReturnType<typeof createStreamSource>
