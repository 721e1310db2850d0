import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { deckFaults } from '#contracts/presentation/deck-faults.ts'
import type { StartShow } from '#ports/presentation/show-program.ts'
import { startOffice, type OfficeCommands } from './office-process.ts'
import { requireOffice, type OfficeProgram } from './office-program.ts'
import { bringsLetters } from './read-presentation.ts'

export interface ShowScreen {
  readonly display: string
  capture(thumbnailWidth: number): Promise<{ readonly sourceId: string; readonly thumbnailUrl: string } | undefined>
  close(): Promise<void>
}

export interface ImpressShowsOptions {
  /** Opens a screen that nobody sees. Absent where the studio can't capture any. */
  readonly openScreen?: ((size: { readonly width: number; readonly height: number }) => Promise<ShowScreen>) | undefined
  /** Opens a sound output that nobody hears. */
  readonly openSilentOutput?: ((title: string) => Promise<{ readonly name: string; close(): void }>) | undefined
}

const LARGEST = { width: 1920, height: 1080 }
const THUMBNAIL_WIDTH = 480
const OPEN_LIMIT_MS = 90_000
const COMMAND_LIMIT_MS = 5_000
/** A program that lets so many commands in a row pass unanswered will answer none any more. */
const MOST_UNANSWERED = 3
/** Without it the office draws shows that stand still or stay invisible. */
const DRAWING_PART = 'libvclplug_gtk3lo.so'

function screenSize(aspectRatio = 16 / 9) {
  const width = Math.min(LARGEST.width, 2 * Math.round((LARGEST.height * aspectRatio) / 2))
  return { width, height: Math.min(LARGEST.height, 2 * Math.round(width / aspectRatio / 2)) }
}

async function requireShowProgram(): Promise<OfficeProgram> {
  const office = await requireOffice()
  if (!existsSync(join(dirname(office.program), DRAWING_PART)))
    throw deckFaults.unavailable('Для показа сложных презентаций установите пакет libreoffice-gtk3.')
  return office
}

/** Runs each show in an office, on a screen and into a sound output of its own: nothing of it reaches the operator's desk. */
export function createImpressShows({ openScreen, openSilentOutput }: ImpressShowsOptions): StartShow {
  return async (location, { aspectRatio, signal }) => {
    const office = await requireShowProgram()
    if (!openScreen) throw deckFaults.unavailable('На этом компьютере показ сложных презентаций недоступен.')
    const screen = await openScreen(screenSize(aspectRatio)).catch((error: unknown) => {
      throw errorCode(error) === 'PRIVATE_SCREEN_MISSING' ? deckFaults.unavailable(errorMessage(error)) : error
    })
    // It is there even before the sound server is. Where that gives none, the show stays silent.
    const output = await openSilentOutput?.('ЛИР: презентация').catch(() => undefined)
    const closeStage = async () => {
      output?.close()
      await screen.close()
    }
    const program = await startOffice({
      office,
      display: screen.display,
      lettersOf: (await bringsLetters(location)) ? location : undefined,
      environment: {
        // It finds no other way to a loudspeaker: neither past this output nor past the sound server.
        PULSE_SINK: output?.name ?? 'none',
        ALSA_CONFIG_PATH: '/dev/null',
        GST_PLUGIN_FEATURE_RANK: 'jackaudiosink:NONE,oss4sink:NONE,osssink:NONE,pipewiresink:NONE',
        // The operator's session must not ask it anything, say whether the computer may be switched off.
        SESSION_MANAGER: '',
        DBUS_SESSION_BUS_ADDRESS: 'disabled:',
      },
    }).catch(async (error: unknown) => {
      await closeStage()
      throw error
    })
    const ended = program.ended.then(closeStage)

    type Step = 'state' | 'go' | 'next' | 'previous' | 'audience' | 'pause' | 'resume'
    let unanswered = 0
    async function ask<Name extends Step>(name: Name, values: OfficeCommands[Name][0]): Promise<number> {
      try {
        const { slide } = await program.ask(name, values, { limitMs: COMMAND_LIMIT_MS })
        unanswered = 0
        return slide
      } catch (error) {
        unanswered = errorCode(error) === 'PPTX_OFFICE_TIMEOUT' ? unanswered + 1 : 0
        // Its picture stands still as if all were well. Only a show that has ended can be prepared again.
        if (unanswered === MOST_UNANSWERED) void program.end()
        throw error
      }
    }

    const giveUp = () => void program.end()
    signal?.addEventListener('abort', giveUp)
    try {
      signal?.throwIfAborted()
      const { slides } = await program.ask('open', { path: location }, { limitMs: OPEN_LIMIT_MS })
      await program.ask('start', {}, { limitMs: OPEN_LIMIT_MS })
      const picture = await screen.capture(THUMBNAIL_WIDTH)
      if (!picture) throw codedError('PPTX_CAPTURE_NOT_FOUND', 'LibreOffice Impress не вернул окно подготовленного показа.')
      return Object.freeze({
        slideCount: slides,
        processId: program.processId,
        captureId: picture.sourceId,
        thumbnailUrl: picture.thumbnailUrl,
        canBeHeard: output !== undefined,
        readSlide: () => ask('state', {}),
        go: (slide?: number) => ask('go', { slide }),
        click: (direction: 'next' | 'previous') => ask(direction, {}),
        setAudience: (present: boolean) => ask('audience', { present }),
        setRunning: (running: boolean) => ask(running ? 'resume' : 'pause', {}),
        ended,
        async end(): Promise<void> {
          await program.end()
          await ended
        },
      })
    } catch (error) {
      await program.end()
      await ended
      throw error
    } finally {
      signal?.removeEventListener('abort', giveUp)
    }
  }
}
