/*
 * Replaces what the operator's page learns about cameras with ones that a test plugs in, refuses,
 * repaints and counts. `playCameras` installs the replacement in the page and returns a function
 * that calls the desk there by name. The desk and the replaced media functions share one map of
 * entries: the desk changes an entry, and later listings, openings and pictures read it. An opened
 * camera is a generated track that a timer feeds until it is stopped or unplugged. Install it
 * before the page opens cameras, because tracks it already has stay as they are.
 */
import type { Page } from 'playwright-core'

/** A camera that only this page sees, with everything that real ones do at a bad moment. */
export interface PlayedCamera {
  /**
   * Serves as the device id in the page and as the key of the camera's entry.
   */
  readonly id: string
  readonly label: string
  readonly colour: string
  /** Whether it brings a microphone. */
  readonly sounds?: boolean
  /** Which real one that is; without it, it is silent. */
  readonly microphone?: string
  /** It can be opened by two at once. */
  readonly shared?: boolean
  /** It can change its mode while it runs. */
  readonly flexible?: boolean
  /** Its pictures say their time, in sixteen squares of 40 pixels for the last bits of the milliseconds. */
  readonly clock?: boolean
  /** It gives one picture again and again: painting a new one while somebody holds the last one costs much. */
  readonly still?: boolean
  /** Asked for exactly a size that it hasn't, it says yes and gives pictures of this colour in another one. */
  readonly lies?: string
  /**
   * Tried in this order, and the first that fits wins. Without it the camera has 640 by 360 at 30.
   */
  readonly modes?: readonly (readonly [width: number, height: number, fps: number])[]
}

export interface CameraDesk {
  plug(camera: PlayedCamera): void
  unplug(id: string): void
  /** What opening the camera fails with from now on; empty: with nothing; "never": it doesn't answer at all. */
  refuse(id: string, name: string): void
  /**
   * Seen from the next painted picture on. An open camera with `still` goes on repeating the one
   * it has.
   */
  paint(id: string, colour: string): void
  /** Who has the camera open now, and how often it was opened at all. */
  uses(id: string): { readonly open: number; readonly opened: number; readonly microphones: number }
}

type Desk = typeof globalThis & { readonly cameras: CameraDesk }

/** Runs in the page, in place of what the browser knows of cameras. */
function installCameras(): void {
  // Stays in the map after unplugging, so the counts go on when the camera returns.
  interface Entry {
    camera: PlayedCamera
    colour: string
    refusal: string
    plugged: boolean
    opened: number
    /**
     * Holds one function for each running track, which ends it the way a pulled cable does; the
     * size is the number of users.
     */
    readonly open: Set<() => void>
    /**
     * Tracks are added and not taken out when they stop, so the size counts how many were opened.
     */
    readonly microphones: Set<MediaStreamTrack>
  }
  const entries = new Map<string, Entry>()
  const media = navigator.mediaDevices
  // Kept before the replacement below, which still asks the real devices. They are bound because
  // these methods only work on their own object.
  const [listReal, openReal] = [media.enumerateDevices.bind(media), media.getUserMedia.bind(media)]
  const changed = () => void media.dispatchEvent(new Event('devicechange'))
  // Camera and microphone share a group, which is how a page can tell that they belong together.
  const groupOf = ({ id }: PlayedCamera) => `group of ${id}`
  const device = (kind: MediaDeviceKind, deviceId: string, groupId: string, label: string) =>
    ({ kind, deviceId, groupId, label, toJSON: () => '' }) satisfies MediaDeviceInfo

  // A bare number is only a preference: 1280 becomes an ideal, which `fits` doesn't look at, so it
  // excludes no mode. Only exact, min and max do.
  const limits = (wish: ConstrainULong | undefined) =>
    typeof wish === 'object' && !Array.isArray(wish)
      ? (wish as ConstrainDoubleRange)
      : ({ ideal: Number(wish) } as ConstrainDoubleRange)
  const fits = (value: number, { exact, min = 0, max = Infinity }: ConstrainDoubleRange) =>
    value >= min && value <= max && (exact === undefined || exact === value)

  // `picture` recognises this mode by identity, so a real mode with the same numbers isn't taken
  // for it.
  const FALSE_MODE = [800, 600, 30] as const

  // With modes 1920×1080 and 1280×720, an exact width of 1280 gives the second. If none fits, a
  // camera that lies answers an exact width with the false mode; otherwise the error names the
  // width, whichever wish failed.
  function chooseMode({ modes = [[640, 360, 30]], lies }: PlayedCamera, { width, height, frameRate }: MediaTrackConstraints) {
    const wishes = [width, height, frameRate].map((wish) => limits(wish as ConstrainULong))
    const mode = modes.find((one) => one.every((value, index) => fits(value, wishes[index] ?? {})))
    if (mode) return mode
    if (lies === undefined || wishes[0]?.exact === undefined) throw new OverconstrainedError('width')
    return FALSE_MODE
  }

  // Refusal, use by others and mode are checked before a track exists, so a failed opening isn't
  // counted.
  function openVideo(entry: Entry, constraints: MediaTrackConstraints): MediaStreamTrack {
    const { camera, open, refusal } = entry
    if (refusal) throw new DOMException(refusal === 'NotAllowedError' ? 'Permission denied' : `played: ${refusal}`, refusal)
    if (open.size > 0 && !camera.shared) throw new DOMException('Could not start video source', 'NotReadableError')
    let mode = chooseMode(camera, constraints)
    let wanted = constraints
    const track = new MediaStreamTrackGenerator({ kind: 'video' })
    const writer = track.writable.getWriter()
    const canvas = new OffscreenCanvas(1, 1)
    let timer = 0
    let next = performance.now()
    let last: VideoFrame | undefined

    function picture(timestamp: number): VideoFrame | undefined {
      // The copy goes to the track and the kept frame stays here, as the track consumes what is
      // written to it.
      if (last && entry.camera.still) return new VideoFrame(last, { timestamp })
      const [width, height] = mode
      // Setting a size clears the canvas and costs time, so it is done only when the mode has
      // changed.
      if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
      const context = canvas.getContext('2d')
      if (!context) return undefined
      context.fillStyle = mode === FALSE_MODE ? (camera.lies ?? '') : entry.colour
      context.fillRect(0, 0, width, height)
      const time = Date.now()
      // The lowest bit stands on the left: a time that ends in binary 101 gives white, black,
      // white. Sixteen squares fill 640 pixels, and the pattern repeats after 65,536 milliseconds.
      for (let bit = 0; camera.clock && bit < 16; bit++) {
        context.fillStyle = (time >> bit) & 1 ? '#fff' : '#000'
        context.fillRect(bit * 40, 0, 40, 40)
      }
      last?.close()
      last = entry.camera.still ? new VideoFrame(canvas, { timestamp }) : undefined
      return new VideoFrame(canvas, { timestamp })
    }

    function draw(): void {
      const frame = picture(Math.round(next * 1000))
      if (frame) writer.write(frame).catch(() => undefined)
      // Steps from the planned time, so small delays don't add up, but falls at most 100 ms
      // behind. At 30 pictures a second, a plan of 1000 and a clock at 1500 give 1400 instead of
      // 1033: the rest is skipped, not made up in a burst.
      next = Math.max(next + 1000 / mode[2], performance.now() - 100)
      timer = window.setTimeout(draw, next - performance.now())
    }
    draw()
    // Shared by stopping and unplugging; a second call changes nothing.
    const end = () => {
      clearTimeout(timer)
      last?.close()
      last = undefined
      open.delete(unplug)
    }
    // Closing the writer ends the track from its source, so the page hears of it, as it wouldn't
    // after its own `stop`.
    const unplug = () => {
      end()
      void writer.close()
    }
    open.add(unplug)
    entry.opened++
    const { stop } = track
    // Own properties hide the methods that the track inherits, so the page meets a camera's
    // settings and limits here.
    return Object.assign(track, {
      stop() {
        end()
        stop.call(track)
      },
      // Reads the mode at each call, so it tells the truth after a change and also about a camera
      // that lied.
      getSettings: () => ({ deviceId: camera.id, width: mode[0], height: mode[1], frameRate: mode[2] }),
      getConstraints: () => wanted,
      getCapabilities: () => ({}),
      async applyConstraints(next: MediaTrackConstraints) {
        if (!camera.flexible) throw new OverconstrainedError('width')
        // Throws before anything is assigned, so a change that doesn't fit leaves mode and wishes
        // as they were.
        mode = chooseMode(camera, next)
        wanted = next
      },
    })
  }

  async function openSound(entry: Entry, wish: MediaTrackConstraints): Promise<MediaStreamTrack> {
    // Found by label, then opened by its real id. If none has that label, an audio context with
    // nothing connected gives silence.
    const real = (await listReal()).find(({ kind, label }) => kind === 'audioinput' && label === entry.camera.microphone)
    const sound = real
      ? await openReal({ audio: { ...wish, deviceId: { exact: real.deviceId } } })
      : new AudioContext().createMediaStreamDestination().stream
    const [track] = sound.getAudioTracks()
    if (!track) throw new Error('no sound')
    entry.microphones.add(track)
    return track
  }

  Object.defineProperties(media, {
    enumerateDevices: {
      async value() {
        const played = [...entries.values()].flatMap(({ camera, plugged }) => {
          if (!plugged) return []
          const group = groupOf(camera)
          const own = device('videoinput', camera.id, group, camera.label)
          return camera.sounds ? [own, device('audioinput', `sound of ${camera.id}`, group, camera.label)] : [own]
        })
        // Of the real devices only the outputs remain, so the machine's own cameras and
        // microphones can't disturb a test.
        return [...(await listReal()).filter(({ kind }) => kind === 'audiooutput'), ...played]
      },
    },
    getUserMedia: {
      async value({ video, audio }: MediaStreamConstraints) {
        // Devices must be asked for by exact id. Any other wish becomes the text "undefined",
        // which normally names no entry and so ends as not found.
        const exact = (wish: unknown) => String((wish as { deviceId?: { exact?: string } } | undefined)?.deviceId?.exact)
        const camera = entries.get(exact(video))
        const microphone = entries.get(exact(audio).replace('sound of ', ''))
        if ((video && !camera?.plugged) || (audio && !microphone?.plugged))
          throw new DOMException('Requested device not found', 'NotFoundError')
        // This promise never settles, so the page's request hangs.
        if (camera?.refusal === 'never') await new Promise(() => {})
        const tracks = video && camera ? [openVideo(camera, video as MediaTrackConstraints)] : []
        return new MediaStream(
          audio && microphone ? [...tracks, await openSound(microphone, audio as MediaTrackConstraints)] : tracks,
        )
      },
    },
  })

  const desk: CameraDesk = {
    plug(camera) {
      const known = entries.get(camera.id)
      // A known camera keeps its painted colour, its refusal and its counts; only the description
      // is new.
      if (known) Object.assign(known, { camera, plugged: true })
      else
        entries.set(camera.id, {
          camera,
          colour: camera.colour,
          refusal: '',
          plugged: true,
          opened: 0,
          open: new Set(),
          microphones: new Set(),
        })
      changed()
    },
    unplug(id) {
      const entry = entries.get(id)
      if (!entry) return
      entry.plugged = false
      // Goes over a copy, because each call removes itself from the set. The page is told
      // afterwards, when the list and the uses already agree.
      for (const end of [...entry.open]) end()
      changed()
    },
    // For an unknown id the change lands on a throwaway object and has no effect.
    refuse: (id, name) => Object.assign(entries.get(id) ?? {}, { refusal: name }),
    paint: (id, colour) => Object.assign(entries.get(id) ?? {}, { colour }),
    uses(id) {
      const { open, opened = 0, microphones } = entries.get(id) ?? {}
      return { open: open?.size ?? 0, opened, microphones: microphones?.size ?? 0 }
    },
  }
  Object.assign(globalThis, { cameras: desk })
}

/** Gives the operator's page cameras of our own. What they do is decided by `play`. */
export async function playCameras(page: Page) {
  // Lives in the page's current document, so a reload would bring the browser's own cameras back.
  await page.evaluate(installCameras)
  // The name decides which values and result the compiler accepts, as in `play('refuse', id,
  // 'never')`. The casts inside only quiet it, since `evaluate` passes a single argument.
  return <Name extends keyof CameraDesk>(
    name: Name,
    ...values: Parameters<CameraDesk[Name]>
  ): Promise<ReturnType<CameraDesk[Name]>> =>
    page.evaluate(([action, given]) => (globalThis as Desk).cameras[action as 'uses'](...(given as [string])) as never, [
      name,
      values,
    ] as const)
}
