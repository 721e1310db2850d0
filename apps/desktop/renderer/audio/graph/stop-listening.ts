/** Whatever has ended has cut its outputs itself, those to its listeners too. */
export function stopListening(source: AudioNode, listener: AudioNode): void {
  try {
    source.disconnect(listener)
  } catch (error) {
    if (!(error instanceof DOMException && error.name === 'InvalidAccessError')) throw error
  }
  listener.disconnect()
}
