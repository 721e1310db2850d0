/** Does something once, for all who need it. What failed is forgotten: whoever needs it next has it tried again. */
export function createOnce<Result>(task: () => Promise<Result>) {
  let running: Promise<Result> | undefined

  return Object.freeze({
    run: (): Promise<Result> =>
      (running ??= task().catch((error: unknown) => {
        running = undefined
        throw error
      })),
    /** What has come of it; nothing if it failed or nobody needed it. Never fails. */
    result: async (): Promise<Result | undefined> => running?.catch(() => undefined),
  })
}
