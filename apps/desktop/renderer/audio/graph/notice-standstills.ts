import { loadProcessor } from './graph-modules.ts'

/** Tells at once when a graph goes on after it stood still, and for how many milliseconds. Answers how to end it. */
export function noticeStandstills(context: AudioContext, tell: (milliseconds: number) => void): () => void {
  let isOpen = true
  let node: AudioWorkletNode | undefined

  async function open(): Promise<void> {
    await loadProcessor(context, 'standstill')
    if (!isOpen) return
    node = new AudioWorkletNode(context, 'lyr-standstill', { numberOfInputs: 0 })
    node.port.onmessage = ({ data }: MessageEvent<number>) => tell(data)
    // Without a way to the output it would not be asked for anything.
    node.connect(context.destination)
  }
  open().catch(() => undefined)

  return () => {
    isOpen = false
    node?.port.postMessage('close')
    node?.disconnect()
  }
}
