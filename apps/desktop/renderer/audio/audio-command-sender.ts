import type { AudioCommand } from '#contracts/audio/audio-command.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'

/** Tells the mixer about one of its sources. */
export const audioCommandSender =
  (graph: Pick<AudioGraphCoordinator, 'handle'>) =>
  (type: AudioCommand['type'], sourceId: string, fields: object = {}) =>
    graph.handle({ type, commandId: crypto.randomUUID(), createdAt: new Date().toISOString(), sourceId, ...fields })
