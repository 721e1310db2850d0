import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { createAudioMaterialPlaybackCommand, createAudioMaterialSeekCommand } from '#contracts/material/audio-material-command.ts'
import { createImageFolderPlaybackCommand, createImageFolderSelectCommand } from '#contracts/material/image-folder-command.ts'
import { createPdfPageSelectCommand, createPdfPlaybackControlCommand } from '#contracts/pdf/create-pdf-command.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { createPresentationCommand } from '#contracts/presentation/presentation-command.ts'
import { createVideoPlaybackCommand, createVideoSeekCommand } from '#contracts/video/create-video-command.ts'
import { createBarHold } from '../scene/bar-hold.ts'
import { bindStepKeys } from '../scene/step-keys.ts'
import { createTransportBarView } from '../scene/stage-transport-bar.ts'
import { isTimed } from '../scene/stage-transport-state.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { failureCode } from '../toolkit/user-facing-error.ts'
import { STAGE_ROLES, type StageRole, type StreamCatalogReadModel } from './stream-catalog-read-model.ts'
import {
  projectStreamTransport,
  streamSurface,
  type StreamTransportState,
  type SurfaceForRole,
} from './stream-transport-state.ts'

interface CommandPort {
  handle(command: object): Promise<unknown>
}

export interface TransportPorts {
  readonly pdfCommands: CommandPort
  readonly imageFolderCommands: CommandPort
  readonly videoCommands: CommandPort
  readonly audioMaterialCommands: CommandPort
  readonly presentationCommands: CommandPort
}

export interface StreamTransportOptions {
  /** Holds one bar for each stage. */
  readonly root: ParentNode
  readonly catalog: Pick<StreamCatalogReadModel, 'snapshot' | 'subscribe'>
  readonly bridge: TransportPorts
  readonly idFactory: () => string
  readonly now: () => string
  /** Names the open project. */
  readonly getSession?: () => unknown
  readonly onError: (error: unknown) => void
  readonly surfaceForRole?: SurfaceForRole
}

export type TransportAction = 'restart' | 'previous' | 'play' | 'pause' | 'next'

interface Target extends CommandStamp {
  readonly materialId: string
  readonly surface: MaterialSurface
}

interface Steering {
  readonly port: keyof TransportPorts
  readonly control: (target: Target, action: never) => object
  readonly seek: (target: Target, place: number) => object
  /** What a step back or forth is; without one the owner of the material knows. */
  readonly step?: number
}

const stamped = ({ commandId, createdAt }: CommandStamp) => ({ commandId, correlationId: commandId, createdAt })

const STEERING: Readonly<Record<StreamTransportState['kind'], Steering>> = {
  pdf: {
    port: 'pdfCommands',
    control: (target, action) => createPdfPlaybackControlCommand({ ...target, action }),
    seek: (target, page) => createPdfPageSelectCommand({ ...target, page, purpose: 'navigation' }),
    step: 1,
  },
  'image-folder': {
    port: 'imageFolderCommands',
    control: (target, action) => createImageFolderPlaybackCommand({ ...target, action }),
    seek: (target, index) => createImageFolderSelectCommand({ ...target, index, purpose: 'navigation' }),
    step: 1,
  },
  video: {
    port: 'videoCommands',
    control: (target, action) => createVideoPlaybackCommand({ ...target, action }),
    seek: (target, positionSeconds) => createVideoSeekCommand({ ...target, positionSeconds }),
  },
  audio: {
    port: 'audioMaterialCommands',
    control: (target, action) => createAudioMaterialPlaybackCommand({ ...target, action }),
    seek: (target, position) => createAudioMaterialSeekCommand({ ...target, position }),
    step: 5,
  },
  presentation: {
    port: 'presentationCommands',
    control: ({ materialId, surface, ...stamp }, action) =>
      createPresentationCommand({
        ...stamped(stamp),
        type: 'pptx.playback.control.v1',
        payload: { materialId, surface, action: action === 'restart' ? 'first' : action },
      }),
    seek: ({ materialId, surface, ...stamp }, slide) =>
      createPresentationCommand({
        ...stamped(stamp),
        type: 'pptx.slide.change.v1',
        payload: { materialId, surface, slide },
      }),
  },
}

function withinRange(transport: StreamTransportState, place: number): number {
  if (!isTimed(transport)) return Math.min(transport.count, Math.max(1, Math.round(place)))
  const { min = 0, duration, max = duration } = transport
  return Math.min(transport.kind === 'audio' ? duration : max, Math.max(min, place))
}

const isSuperseded = (error: unknown) => failureCode(error)?.endsWith('_SUPERSEDED') === true

interface Seek {
  readonly transport: StreamTransportState
  readonly place: number
  readonly session: unknown
}

/** The transports of a workspace's two stages. Each sends one place at a time, and of those that wait only the newest. */
export function createStreamTransportController({
  root,
  catalog,
  bridge,
  idFactory,
  now,
  getSession = () => catalog.snapshot().projectId,
  onError,
  surfaceForRole = streamSurface,
}: StreamTransportOptions) {
  const bindings = new AbortController()
  const { signal } = bindings
  const stages = { preview: createStage('preview'), live: createStage('live') }
  const unsubscribe = catalog.subscribe(draw)

  /** A page that gave way to the operator's next press is no trouble. */
  function report(error: unknown): void {
    if (!isSuperseded(error)) onError(error)
  }

  const transportOf = (role: StageRole) => projectStreamTransport(catalog.snapshot(), role, surfaceForRole)

  function createStage(role: StageRole) {
    const bar = pageElement(root, `[data-stream-transport="${role}"]`)
    const range = pageElement<HTMLInputElement>(bar, `[data-stream-progress="${role}"]`)
    const buttons = [...bar.querySelectorAll<HTMLButtonElement>('[data-stream-command]')].map(
      (button) => [button.dataset['streamCommand'] as TransportAction, button] as const,
    )
    for (const [action, button] of buttons)
      button.addEventListener(
        'click',
        () => {
          hold.letGo()
          control(role, action).catch(report)
        },
        { signal },
      )
    for (const type of ['input', 'change'])
      range.addEventListener(type, () => void hold.until(seek(role, Number(range.value))), { signal })
    const hold = createBarHold(range, draw, signal)
    const show = createTransportBarView({
      bar,
      range,
      time: bar.querySelector('[data-stream-time]'),
      pages: bar.querySelector('[data-stream-counter]'),
      buttons,
    })
    let waiting: Seek | undefined
    let sending: Promise<void> | undefined
    /** Where the stage is going: quick steps go on from there. */
    let aim: Seek | undefined
    /** Whose place the bar shows. */
    let drawnId: string | undefined

    async function deliver({ transport, place, session }: Seek): Promise<void> {
      // Neither another project nor another material may be moved.
      if (session !== getSession() || transportOf(role)?.materialId !== transport.materialId) return
      const { port, seek: command } = STEERING[transport.kind]
      try {
        await bridge[port].handle(command(targetOf(role, transport), withinRange(transport, place)))
      } catch (error) {
        // What gave way to a newer press takes nothing with it that was asked for since, nor does a material that has left the stage.
        if (!isSuperseded(error) && waiting?.transport.materialId === transport.materialId) waiting = undefined
        if (!waiting) aim = undefined
        if (!signal.aborted) report(error)
      }
    }

    async function send(): Promise<void> {
      while (waiting && !signal.aborted) {
        const next = waiting
        waiting = undefined
        await deliver(next)
      }
      sending = undefined
    }

    return {
      ...bindStepKeys(pageElement(bar, '[role="group"]'), buttons, signal),
      draw(transport: StreamTransportState | null): void {
        // A bar that gets another material begins anew, whatever the operator does with it.
        const stays = transport !== null && transport.materialId === drawnId
        drawnId = transport?.materialId
        // The news of a new place comes after the answer.
        if (!sending) aim = undefined
        show(transport, stays && hold.isHeld())
      },
      placeOf: (transport: StreamTransportState) =>
        aim?.transport.materialId === transport.materialId
          ? withinRange(transport, aim.place)
          : isTimed(transport)
            ? transport.position
            : transport.index,
      /** For a step that begins where the operator was going. */
      hurry(): void {
        if (waiting) void deliver(waiting)
        waiting = aim = undefined
      },
      seek(next: Seek): Promise<void> {
        waiting = next
        aim = next
        sending ??= send()
        return sending
      },
    }
  }

  const targetOf = (role: StageRole, { materialId }: StreamTransportState): Target => ({
    commandId: idFactory(),
    createdAt: now(),
    materialId,
    surface: surfaceForRole(role),
  })

  async function seek(role: StageRole, place: number): Promise<void> {
    const transport = transportOf(role)
    if (transport && !signal.aborted) await stages[role].seek({ transport, place, session: getSession() })
  }

  async function control(role: StageRole, action: TransportAction): Promise<void> {
    const transport = transportOf(role)
    if (!transport) return
    const { port, control: command, step } = STEERING[transport.kind]
    if (step !== undefined && (action === 'previous' || action === 'next'))
      await seek(role, stages[role].placeOf(transport) + (action === 'next' ? step : -step))
    else {
      if (action !== 'play' && action !== 'pause') stages[role].hurry()
      await bridge[port].handle(command(targetOf(role, transport), action as never))
    }
  }

  function draw(): void {
    const snapshot = catalog.snapshot()
    for (const role of STAGE_ROLES) {
      stages[role].draw(projectStreamTransport(snapshot, role, surfaceForRole))
    }
  }

  return Object.freeze({
    control,
    seek,
    /** From now on the keys turn the pages of what is live, until the operator turns to something else. */
    takeKeys: (): void => stages.live.takeKeys(),
    /** The same after a take, if something with pages is live now and the panel has kept the keys for it. */
    offerKeys(): void {
      const live = transportOf('live')
      if (live && !isTimed(live) && document.activeElement === root) stages.live.takeKeys()
    },
    dispose(): void {
      bindings.abort()
      unsubscribe()
    },
  })
}

export type StreamTransportController = ReturnType<typeof createStreamTransportController>
