import { ownField } from '#contracts/core/shape.ts'
import type { MaterialFileKind } from '#contracts/material/material-selection.ts'
import { directionSurface, isDirection, surfaceDirection } from '#contracts/output/directions.ts'
import { isPreviewMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { MaterialPresentation, ScenePresentation } from '#contracts/scene/scene-source.ts'
import { createProjectCommand, type NewProjectCommand } from '#contracts/project/project-command.ts'
import { asItStands } from '../main/playbacks.ts'
import type { Root } from '../main/root.ts'
import { createPlayedDesk } from './played-desk.ts'
import { createPlayedStages, type Desk } from './played-stages.ts'
import { createPace, settled } from './sequences.ts'

export const FILES = {
  'short document': ['pdf', '/pages-5.pdf'],
  'long document': ['pdf', '/pages-8.pdf'],
  photos: ['image-folder', '/share/photos-6'],
  logo: ['image', '/logo.png'],
  deck: ['presentation', '/deck.pptx'],
  'deck with hidden slides': ['presentation', '/hidden.pptx'],
  'live show': ['presentation', '/live.pptx'],
  film: ['video', '/film.mp4'],
  clip: ['video', '/share/clip.mp4'],
  song: ['audio', '/song.mp3'],
} as const satisfies Readonly<Record<string, readonly [MaterialFileKind, string]>>
export type MaterialName = keyof typeof FILES | 'composition'
export const MATERIALS = [...(Object.keys(FILES) as (keyof typeof FILES)[]), 'composition'] as const

export const DESKS: readonly Desk[] = ['main', 'physical-1', 'physical-2', 'stream']
/** Preview, then what the audience has. */
export const surfacesOf = (desk: Desk): readonly [MaterialSurface, MaterialSurface] =>
  isDirection(desk)
    ? [directionSurface(desk, 'preview'), directionSurface(desk, 'program')]
    : ['stream-preview', 'stream-program']
export const SURFACES = DESKS.flatMap(surfacesOf)

/** What has overlays of its own. */
export type Overlaid = 'main' | 'stream'

export type Shown = MaterialPresentation & { readonly materialId?: string }

/** A page, a picture or a slide; nothing for what has none. */
export function pageOf(shown: Shown | null): number | undefined {
  const page = ['page', 'index', 'slide'].map((name) => ownField(shown, name)).find((value) => value !== undefined)
  return page === undefined ? undefined : Number(page)
}

/** What is seen of a material, down through all compositions. */
export const partsOf = (shown: Shown | null): readonly Shown[] =>
  shown?.layers?.flatMap(({ materialId, presentation }) => partsOf({ ...presentation, materialId })) ?? (shown ? [shown] : [])

/** What the scenes say that stands there, as far as it has come by now. */
export function shownOn(root: Root, surface: MaterialSurface): Shown | null {
  const directionId = surfaceDirection(surface)
  const isPreview = isPreviewMaterialSurface(surface)
  const stream = root.need('streamScene').outputSnapshot()
  const [mode, own] = isPreview ? [stream.previewMode, stream.previewPresentation] : [stream.liveMode, stream.livePresentation]
  const streamed = mode === 'custom' ? own : null
  const shown = directionId ? root.need('directionScenes').presentation(directionId, isPreview ? 'preview' : 'program') : streamed
  return asItStands(root, shown as ScenePresentation | null, surface)
}

/** A studio with an operator before it, whose project has a material of every kind. */
export async function openPlayedShow() {
  const pace = createPace()
  const desk = await settled(createPlayedDesk(pace))
  const { root, bridge, screens } = desk
  for (const asked of [bridge.sceneAudio, bridge.audioPreparation])
    asked.subscribe((request: object) => asked.acknowledge({ ...request, ok: true, ready: true, duration: 10 }))
  const stages = await createPlayedStages(bridge)
  await settled(bridge.lifecycle.rendererReady())
  for (const [kind, location] of Object.values(FILES)) await settled(stages.add({ kind, location }))

  const project = root.need('projectCoordinator')
  const ids = new Map<MaterialName | 'nothing', string>()
  for (const { id, source } of project.snapshot()?.workspace.materials ?? [])
    for (const [name, [, location]] of Object.entries(FILES))
      if (location === source.lastKnownPath) ids.set(name as MaterialName, id)

  async function compose(background: MaterialName, inWindow: MaterialName): Promise<void> {
    const place = { x: 0, y: 0, width: 50, height: 50, gainDb: 0 }
    const windows = [{ id: 'window', materialId: ids.get(inWindow), ...place }]
    const composition = { backgroundId: ids.get(background), backgroundGainDb: 0, windows }
    const payload = {
      projectId: project.snapshot()?.projectId,
      materialId: ids.get('composition') ?? null,
      label: 'Composition',
      composition,
    }
    const stamp = { version: 1, commandId: crypto.randomUUID(), createdAt: 'now' }
    const answer = await bridge.compositionCommands.handle({ type: 'composition.save.v1', ...stamp, payload })
    ids.set('composition', String(ownField(answer, 'materialId')))
  }
  await settled(compose('photos', 'short document'))
  const names = new Map([...ids].map(([name, id]) => [id, name]))

  const overlay = (over: Overlaid) => root.need(over === 'main' ? 'studioOverlays' : 'streamOverlays').snapshot().slots[0]
  /** Writes over the picture. Null hides what is written there. */
  async function write(over: Overlaid, text: string | null): Promise<void> {
    const { handle } = over === 'main' ? bridge.overlayCommands : bridge.streamOverlayCommands
    const order = (name: string, fields?: object) =>
      handle({ type: `overlay.slot.${name}.v1`, commandId: crypto.randomUUID(), createdAt: 'now', slot: 1, ...fields })
    if (text === null) await order('hide')
    else await Promise.all([order('put', { overlay: { kind: 'text', text, transitionDuration: 0 } }), order('show')])
  }
  /** What can be read there. Nobody looks at the stream here: of that the studio is believed. */
  function readOver(over: Overlaid): string | null {
    const layer = over === 'main' ? screens.get('main')?.overlays()[0] : overlay(over)
    return layer?.visible ? layer.text : null
  }

  /** What the audience has; nothing for what only the operator sees. */
  const pictureOn = (surface: MaterialSurface): Shown | null | undefined =>
    screens.get(surface === 'program' ? 'main' : surface)?.picture()

  const order = (type: NewProjectCommand['type'], payload?: object) =>
    bridge.projectCommands.handle(
      createProjectCommand({ type, commandId: crypto.randomUUID(), createdAt: 'now', ...(payload && { payload }) }),
    )
  let opening = 0
  async function reopen(): Promise<void> {
    opening += 1
    for (const screen of screens.values()) screen.failNext(false)
    try {
      await order('project.save-as.v1', { location: '/show.lir' })
      await order('project.open.v1', { location: '/show.lir' })
    } finally {
      opening -= 1
    }
  }
  /** A project whose scene can't be drawn is told of, and opened again: nobody goes on with it. */
  const failPicture = (on: Desk) => opening > 0 || screens.get(on === 'stream' ? 'stream-program' : on)?.failNext()

  return {
    ...desk,
    pace,
    stages,
    reopen,
    failPicture,
    overlay,
    write,
    readOver,
    compose,
    shownOn: (surface: MaterialSurface) => shownOn(root, surface),
    pictureOn,
    nameOf: (id: unknown) => names.get(String(id)) ?? 'nothing',
    intervalOf: (id: unknown) =>
      project.read((opened) => Number(opened?.workspace.materials.find((one) => one.id === id)?.settings['intervalMs'])),
    /** The material's id while it is in the project. */
    idOf: (name: MaterialName | 'nothing') =>
      project.read((opened) => opened?.workspace.materials.find(({ id }) => id === ids.get(name))?.id),
  }
}

export type PlayedShow = Awaited<ReturnType<typeof openPlayedShow>>
