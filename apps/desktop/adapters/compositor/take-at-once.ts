import type { PreparedProgram, ProgramCompositor } from '#contracts/scene/program-compositor.ts'
import type { SceneTransition } from '#contracts/scene/scene-event.ts'

export interface ImmediateTake<Result> {
  readonly transition?: SceneTransition
  readonly commitState?: () => Result
}

/** All steps of a take at once. */
export async function takeAtOnce<Result = undefined>(
  compositor: Pick<ProgramCompositor, 'stageCommit'>,
  prepared: PreparedProgram,
  { transition, commitState }: ImmediateTake<Result> = {},
): Promise<{ readonly token: string; readonly result: Result }> {
  const staged = await compositor.stageCommit(prepared, transition && { transition })
  try {
    const result = staged.commit(commitState)
    await staged.finalize()
    return result
  } catch (error) {
    await staged.rollback()
    throw error
  }
}
