import { codedError } from '#contracts/core/coded-error.ts'
import { isPhysicalOutputDisplay, type DirectionId } from '#contracts/output/directions.ts'
import type { DisplayRecord } from '#ports/output/display-output.ts'
import { isLive, onlyWaits, type OutputView, type PhysicalOutput } from './physical-output.ts'

export interface DisplayClaimsOptions {
  readonly outputs: readonly PhysicalOutput[]
  readonly listDisplays: () => Promise<readonly DisplayRecord[]>
}

/** Whoever has just plugged in a projector may see his desk on it: to him it is connected. */
function whyNoDisplay(displays: readonly DisplayRecord[]): string {
  const desk = displays.find(({ primary }) => primary)?.bounds
  const repeatsDesk = displays.some(
    ({ internal, primary, bounds }) => internal && !primary && bounds.x === desk?.x && bounds.y === desk.y,
  )
  return repeatsDesk
    ? 'Экран повторяет рабочий стол. Расширьте рабочий стол в настройках экранов системы.'
    : 'Выбранный физический экран не подключён.'
}

function inUse({ id, name }: PhysicalOutput): Error {
  const message = `Экран занят выходом «${name}». Для эфира выберите другой экран или выключите этот выход.`
  return Object.assign(codedError('PHYSICAL_OUTPUT_DISPLAY_IN_USE', message), { conflictingOutputId: id })
}

/** Which output has a display: never two of them. Each opening of a window holds its claim under a number of its own. */
export function createDisplayClaims({ outputs, listDisplays }: DisplayClaimsOptions) {
  const claims = new Map<string, { readonly owner: PhysicalOutput; readonly ticket: number }>()
  let lastTicket = 0

  async function freeDisplay(output: PhysicalOutput): Promise<string> {
    const candidates = (await listDisplays()).filter((display) => isPhysicalOutputDisplay(display))
    const owners = candidates.map(({ id }) => claims.get(id)?.owner)
    const free = candidates.find((_, index) => owners[index] === undefined || owners[index] === output)
    if (free) return free.id
    const taken = owners.find((owner) => owner !== undefined)
    if (taken) throw inUse(taken)
    return ''
  }

  return Object.freeze({
    /**
     * Takes the wanted display, or a free one when none is wanted. Answers no ticket when the output shows that program there
     * already. The last look and the claim are one step.
     */
    async claim(output: PhysicalOutput, wanted: string, sourceId: DirectionId) {
      const displayId = wanted || (await freeDisplay(output))
      const displays = await listDisplays()
      const display = displays.find(({ id }) => id === displayId)
      const isThere = display && isPhysicalOutputDisplay(display, { allowPrimary: true })
      if (!isThere && !onlyWaits(output, sourceId)) throw new Error(whyNoDisplay(displays))
      const other = outputs.find((one) => one !== output && one.displayId === displayId && one.view)
      if (other) throw inUse(other)
      const owner = claims.get(displayId)?.owner
      if (owner && owner !== output) throw inUse(owner)
      const { view } = output
      if (view?.sourceId === sourceId && view.displayId === displayId && isLive(view)) return { displayId, ticket: undefined }
      const ticket = ++lastTicket
      claims.set(displayId, { owner: output, ticket })
      return { displayId, ticket }
    },
    /** Gives a display back to the window that still shows there. */
    keep(owner: PhysicalOutput, { displayId, ticket }: OutputView): void {
      claims.set(displayId, { owner, ticket })
    },
    /** Leaves a claim alone that somebody made since. */
    drop(displayId: string, ticket: number): void {
      if (claims.get(displayId)?.ticket === ticket) claims.delete(displayId)
    },
  })
}
