/*
 * Opens a native program compositor on the shell of a frame desk and keeps a record of what it
 * puts out, so that tests can compare frames by colour. Films and PNG stills reach the compositor
 * as providers, while other pictures go through page compositors that are counted as they are
 * made. A frame that goes on air has a few pixels of its middle row read at once and added to a
 * growing list; reported errors go to another. A take runs through prepare, stageCommit, commit
 * and finalize, in that order.
 */
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import type { FrameProviderHandle, TextureInfo } from '#contracts/frame/frame-texture.ts'
import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import { createGpuConsumptionAcks } from '#desktop/adapters/frame/gpu-consumption-acks.ts'
import { createGpuProgramCompositor } from '#desktop/adapters/compositor/gpu-program-compositor.ts'
import {
  createNativeProgramCompositor,
  type NativeProgramCompositorOptions,
} from '#desktop/adapters/program-compositor/native-program-compositor.ts'
import { loadFrameRelay } from '#native/frame-relay/index.ts'
import { loadFrameTagReader } from '#native/frame-tag/index.ts'
import { createBlackProvider } from '#native/output-view/black.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor } from '#native/program-compositor/index.ts'
import { pngOf, rowsOf, type Colour } from '#native/tests/pictures.ts'
import type { FrameDesk } from './frame-desk.ts'
import type { Shown } from './stage-page.ts'

/** One frame that went on air. */
export interface AirFrame {
  readonly materialId: string | null
  readonly width: number
  readonly timestamp: number
  /** From left to right, at the given shares of the middle row. */
  readonly colours: readonly Colour[]
}

export type Films = Readonly<Record<string, Colour>>

const view = loadOutputView()
/** However busy the machine is. */
const PATIENCE_MS = 60_000
const PNG_ADDRESS = 'data:image/png;base64,'

/** The address of a picture that needs no page. */
export const pngAddress = (png: Buffer): string => PNG_ADDRESS + png.toString('base64')

function coloursOf(textureInfo: TextureInfo, shares: readonly number[]): readonly Colour[] {
  const { width, height } = textureInfo.codedSize
  const row = rowsOf(textureInfo, Math.floor(height / 2), 1)
  return shares.map((share) => {
    // The bytes stand as blue, green, red, alpha, four to a pixel, and leave here with red first.
    // In a row 640 wide a share of 0.5 gives pixel 320, which starts at byte 1280. A share has to
    // stay below 1, as 1 itself points behind the last pixel.
    const [blue = 0, green = 0, red = 0, alpha = 0] = row.subarray(Math.floor(width * share) * 4)
    return [red, green, blue, alpha]
  })
}

/** Pictures in PNG addresses are files that the program reads by itself; pages draw all others. */
const PNG_STILLS: Pick<NativeProgramCompositorOptions, 'stillFileOf' | 'openStill'> = {
  // The whole address serves as the path, and openStill cuts its head off again.
  stillFileOf: ({ url }) => (url?.startsWith(PNG_ADDRESS) ? url : undefined),
  async openStill(path) {
    const png = Buffer.from(path.slice(PNG_ADDRESS.length), 'base64')
    // Its size stands at the head of the file.
    const provider = view.createStaticImageFrameProvider(png, png.readUInt32BE(16), png.readUInt32BE(20))
    return { provider, close: async () => {} }
  },
}

/** A direction's real program: its core, the studio's pages behind it, and films of one colour each. */
export function openProgram(
  { shell }: FrameDesk,
  { films = {}, shares = [0.5], ...options }: Partial<NativeProgramCompositorOptions> & { films?: Films; shares?: number[] } = {},
) {
  const { channels, createWindow, textures } = shell
  const { wait } = createGpuConsumptionAcks({ channels })
  const size = { width: options.width ?? 640, height: options.height ?? 360 }
  const problems: unknown[] = []
  // Counts compositors as they are made and never goes down, unlike the leases, which fall again
  // on release.
  let pages = 0
  let leases = 0
  let revision = 0

  const program = createNativeProgramCompositor({
    createCore: loadProgramCompositor().createInstance,
    view,
    createRelay: loadFrameRelay().create,
    createAssetCompositor(kind) {
      pages++
      const own = { createWindow, channels, sharedTexture: textures, reader: loadFrameTagReader(), waitForConsumption: wait }
      return createGpuProgramCompositor({ ...kind, ...own, fps: 60, timeoutMs: PATIENCE_MS })
    },
    createBlackProvider: (width, height) => createBlackProvider(view, width, height),
    async getNativeProvider(sourceId): Promise<FrameProviderHandle | undefined> {
      const colour = films[sourceId]
      // An id without a film gives undefined in place of a provider.
      return (
        colour &&
        view.createStaticImageFrameProvider(
          pngOf(16, 9, () => colour),
          320,
          180,
        )
      )
    },
    async retainNativeSource(): Promise<ResourceLease> {
      leases++
      return {
        release() {
          leases--
        },
      }
    },
    ...PNG_STILLS,
    sharedTexture: textures,
    waitForConsumption: wait,
    // The error is spread in last, so that a field of that name in the details can't hide it.
    onError: (error, details) => problems.push({ ...details, error }),
    overlaysEnabled: false,
    timeoutMs: PATIENCE_MS,
    ...size,
    ...options,
  })
  const air: AirFrame[] = []
  program.attachNative(
    'air',
    ({ textureInfo, metadata: { materialId, timestamp } }) => {
      // The colours are read inside the callback, so that the list holds plain numbers and no
      // texture.
      air.push({ materialId, timestamp, width: textureInfo.codedSize.width, colours: coloursOf(textureInfo, shares) })
    },
    { ordered: true },
  )

  // The revision goes up before it is used: the first preparation has 1, and a cancelled one still
  // uses up its number.
  const prepare = (materialId: string, presentation: Shown | null) =>
    program.prepare({ presentation, materialId, metadata: { sceneRevision: ++revision } })

  return {
    program,
    air,
    problems,
    // A function, since the count goes on changing after this object is handed out.
    pages: () => pages,
    leases: () => leases,
    prepare,
    /** All steps of a take without a scene around it. */
    async take(materialId: string, presentation: Shown | null, transition?: SceneTransition): Promise<void> {
      const staged = await program.stageCommit(await prepare(materialId, presentation), transition && { transition })
      staged.commit()
      await staged.finalize()
    },
  }
}
