import { ownField } from '#contracts/core/shape.ts'
import { MAIN_DIRECTION_ID, surfaceDirection } from '#contracts/output/directions.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'

type Subscription = <Event>(listener: (event: Event) => void) => () => void

/** What happens on the stages of other directions is none of the main desk's business. */
const scopedEvents = ({ subscribe }: { readonly subscribe: Subscription }) => ({
  subscribe: <Event>(listener: (event: Event) => void) =>
    subscribe<Event>((event) => {
      const directionId = surfaceDirection(ownField(event, 'surface'))
      if (directionId === null) listener(event)
      else if (directionId === MAIN_DIRECTION_ID) listener({ ...event, directionId })
    }),
})

type Handle = <Answer>(command: object) => Promise<Answer>

/** A command for "preview" or "program" means the main direction's. */
const scopedCommands = ({ handle }: { readonly handle: Handle }) => ({
  handle: <Answer = unknown>(command: object) => handle<Answer>({ ...command, directionId: MAIN_DIRECTION_ID }),
})

/** The bridge as the main desk uses it: the workspaces of further outputs name their direction themselves. */
export function createDirectionUiScope({ bridge }: { readonly bridge: StudioBridge }) {
  const scene = scopedCommands(bridge.sceneCommands)
  /** All that was sent to the scene until now, and the takes alone: a card that can't be loaded must not hold them up. */
  let answered = Promise.resolve()
  let taken = Promise.resolve()

  function handleScene<Answer = unknown>(command: object): Promise<Answer> {
    const answer = scene.handle<Answer>(command)
    const after = (last: Promise<void>) => Promise.allSettled([last, answer]).then(() => {})
    answered = after(answered)
    if (ownField(command, 'type') === 'scene.take.v1') taken = after(taken)
    return answer
  }

  /** What is pressed meanwhile is waited for, too. */
  async function settle(newest: () => Promise<void>): Promise<void> {
    const last = newest()
    await last
    if (last !== newest()) await settle(newest)
  }

  return Object.freeze({
    bridge: Object.freeze({
      ...bridge,
      videoEvents: scopedEvents(bridge.videoEvents),
      pdfEvents: scopedEvents(bridge.pdfEvents),
      imageFolderEvents: scopedEvents(bridge.imageFolderEvents),
      presentationEvents: scopedEvents(bridge.presentationEvents),
      captureEvents: scopedEvents(bridge.captureEvents),
      videoCommands: scopedCommands(bridge.videoCommands),
      pdfCommands: scopedCommands(bridge.pdfCommands),
      imageFolderCommands: scopedCommands(bridge.imageFolderCommands),
      presentationCommands: scopedCommands(bridge.presentationCommands),
      captureCommands: scopedCommands(bridge.captureCommands),
      sceneCommands: { handle: handleScene },
    }),
    /** Settles once every card and TAKE that the operator has pressed is there, or never will be. */
    whenAnswered: () => settle(() => answered),
    /** The same for TAKE alone. */
    whenTaken: () => settle(() => taken),
    selected: () => MAIN_DIRECTION_ID,
  })
}

export type DirectionUiScope = ReturnType<typeof createDirectionUiScope>
