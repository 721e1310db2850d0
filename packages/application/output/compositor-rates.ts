import type { DirectionId } from '#contracts/output/directions.ts'
import type { OutputSummary } from '#contracts/output/output-event.ts'
import { isShowing } from '#contracts/output/output-snapshot.ts'

/** How many pictures a second a direction has to make for everybody who shows it. */
export function outputCompositorRate(
  directionId: DirectionId,
  outputs: readonly OutputSummary[],
  /** What the stream asks of the direction it shows; 0 for none. */
  streamRate = 0,
): 30 | 60 {
  const watching = outputs.filter(
    (output) => output.id === directionId || (output.sourceDirectionId === directionId && isShowing(output.state)),
  )
  const rates = watching.map(({ transform }) => transform.videoRenderFps)
  const wanted = Math.max(streamRate, ...(rates.length > 0 ? rates : [60]))
  return wanted > 30 ? 60 : 30
}
