import { expect, test } from 'vitest'
import type { StreamStageRecord, StreamViewsChange } from '#contracts/stream/stream-views.ts'
import { createPairedStreamFrameCommit, type PairedStreamFrameCommitOptions } from './paired-stream-frame-commit.ts'

const record = (revision: number): StreamStageRecord => ({
  mode: 'mirror',
  mixId: null,
  materialId: null,
  presentation: null,
  revision,
  transition: null,
})
const change: StreamViewsChange = {
  revision: 1,
  targets: ['stream-preview', 'stream-program'],
  preview: record(1),
  live: record(1),
}

/** Both stages, and in their order what is done with their pictures. `fails` names the one step that does not work. */
function setUp(fails = '', committer?: PairedStreamFrameCommitOptions['commitPreparedFrames']) {
  const steps: string[] = []
  const owner = (name: string) => {
    const step = (what: string) => {
      if (fails === `${name} ${what}`) throw new Error(fails)
      steps.push(`${name} ${what}`)
    }
    return {
      async stage() {
        step('staged')
        return {
          done: Promise.resolve(),
          assertReady: () => step('ready'),
          commit: () => (step('shown'), { token: '1', result: undefined as never }),
          finalize: async () => step('finalized'),
          rollback: async () => step('taken back'),
        }
      },
    }
  }
  const commit = createPairedStreamFrameCommit({
    preview: owner('preview'),
    live: owner('live'),
    ...(committer && { commitPreparedFrames: committer }),
  })
  return { steps, commit }
}

test('both pictures change with the state in one moment', async () => {
  const { steps, commit } = setUp()
  await commit(change, () => void steps.push('state'))
  expect(steps.slice(2)).toEqual([
    ...['preview ready', 'live ready', 'state', 'preview shown', 'live shown'],
    ...['preview finalized', 'live finalized'],
  ])
})

test.each(['preview staged', 'live staged', 'live ready'])(
  'without "%s" the state stays, and so do both pictures',
  async (fails) => {
    const { steps, commit } = setUp(fails)
    await expect(commit(change, () => void steps.push('state'))).rejects.toThrow(fails)
    const staged = steps.filter((step) => step.endsWith('staged')).map((step) => step.replace('staged', 'taken back'))
    expect(steps.filter((step) => step === 'state' || step.endsWith('taken back'))).toEqual(staged)
  },
)

test('whoever commits sound and picture together gets the pictures in the order of the change', async () => {
  const { steps, commit } = setUp('', async ({ frames, commitState }) => {
    for (const frame of frames) frame.commit()
    return commitState()
  })
  await expect(commit({ ...change, targets: ['stream-program', 'stream-preview'] }, () => 'done')).resolves.toBe('done')
  expect(steps.slice(-2)).toEqual(['live shown', 'preview shown'])
})

test.each([[[]], [['stream-preview', 'stream-preview']], [['program']]])('a change of %j is none', async (targets) => {
  const { steps, commit } = setUp()
  await expect(commit({ ...change, targets } as unknown as StreamViewsChange, () => {})).rejects.toThrow(
    'STREAM_FRAME_SURFACE_INVALID',
  )
  expect(steps).toEqual([])
})
