import type { AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import {
  claimOf,
  hasEnabledClaim,
  isOnAir,
  ownerRootOf,
  type ClaimWish,
  type ProcessAudioClaim,
  type ProcessAudioEntry,
} from './process-audio-claim.ts'
import type { ProcessAudioEntries } from './process-audio-entries.ts'
import { familySignature, haveCommonProcess, processFamily, uniqueProcesses } from './process-family.ts'
import type { SoundProcessLink } from './sound-process-link.ts'

export type ClaimResult = { readonly ok: true; readonly sourceId?: string } | { readonly ok: false; readonly sourceId: null }

export interface ProcessAudioClaimingOptions {
  readonly entries: ProcessAudioEntries
  readonly link: SoundProcessLink
  readonly report: (error: unknown) => void
}

const SCREEN_NAME = 'Звук всего экрана'
const GONE = new Set(['AUDIO_PROCESS_NOT_READY', 'AUDIO_PROCESS_REPLACED', 'AUDIO_PROCESS_EXITED'])

const isMaterialClaim = ({ automatic, bus }: ProcessAudioClaim) => automatic && bus === 'material'

/** Makes and drops claims, and keeps the captured processes those of their applications. Each call is a job of its own. */
export function createProcessAudioClaiming({ entries, link, report }: ProcessAudioClaimingOptions) {
  const list = async () => (await link.call('list', {})) as readonly AudioProcessRow[]
  const describe = async (pid: number) => (await link.call('describe-process', { pid })) as AudioProcessRow

  /* ------------------------------------------------------------ processes come and go */

  async function describeArmed({ processes }: ProcessAudioEntry): Promise<readonly AudioProcessRow[]> {
    const [first] = processes
    if (!first) return []
    try {
      const row = await describe(first.pid)
      return row.prearmPowerPoint && row.startedAt === first.startedAt ? [row] : []
    } catch (error) {
      if (GONE.has(errorCode(error) ?? '')) return []
      throw error
    }
  }

  async function refreshFamily(entry: ProcessAudioEntry, fresh: readonly AudioProcessRow[]): Promise<void> {
    const claims = [...entry.claims.values()]
    const armed = entry.prearmPowerPoint ? await describeArmed(entry) : undefined
    const rows = armed ? (armed[0] ? [...armed, ...fresh.filter(({ pid }) => pid !== armed[0]?.pid)] : []) : fresh
    const hasOwner = claims.some(({ ownerCoalitionId }) => ownerCoalitionId !== '')
    const lives = hasOwner || haveCommonProcess(entry.processes, rows)
    const families = claims.flatMap(({ pid, ownerRootPid, ownerCoalitionId }) =>
      processFamily(rows, pid, { treeOnly: ownerRootPid !== 0, coalitionId: ownerCoalitionId }),
    )
    const family = lives ? uniqueProcesses(families) : []

    if (family.length === 0) {
      entries.fail(entry, new Error('Приложение завершилось или перезапущено.'))
      await link.call('stop', { sourceId: entry.id })
      await entries.sendState(entry)
      return
    }
    if (familySignature(family) === familySignature(entry.processes)) return
    if (!hasOwner) {
      await link.call('update', { sourceId: entry.id, processes: family })
      entry.processes = family
      return
    }
    entry.processes = family
    entry.started = false
    try {
      await entries.start(entry)
    } catch (error) {
      await entries.sendState(entry)
      throw error
    }
  }

  /** Nobody has to wait for a slide show while there is no sound server: it is heard as soon as there is one. */
  const comesLater = ({ keepSuppression }: ProcessAudioEntry, error: unknown) =>
    keepSuppression && errorCode(error) === 'AUDIO_PROCESS_NOT_READY'

  /** The sound of an entry that has lost it. Nobody has to wait for silence either. */
  async function startAgain(entry: ProcessAudioEntry, ownerRootPid: number): Promise<void> {
    try {
      await entries.start(entry, ownerRootPid)
    } catch (error) {
      if (hasEnabledClaim(entry) && !comesLater(entry, error)) throw error
    }
  }

  const isLostShow = ({ keepSuppression, started, retainedSuppression, error }: ProcessAudioEntry) =>
    keepSuppression && !started && !retainedSuppression && error !== null

  async function refresh(): Promise<readonly AudioProcessRow[]> {
    const fresh = await list()
    for (const entry of entries.all()) {
      if (isLostShow(entry)) await startAgain(entry, ownerRootOf(entry)).catch(() => {})
      if (!entry.started) continue
      if (entry.screenCapture) await entries.refreshScreen(entry)
      else await refreshFamily(entry, fresh)
    }
    return fresh
  }

  /* ------------------------------------------------------------ a claim on something new */

  interface Owner {
    readonly coalitionId: string
    readonly rootPid: number
  }

  async function findOwner(wish: ClaimWish, rows: readonly AudioProcessRow[]): Promise<Owner> {
    const { pid, ownerBundleId = '', ownerRootPid = 0, verifyWindowOwner } = wish
    const known = { coalitionId: '', rootPid: ownerRootPid }
    const row = rows.find((one) => one.pid === pid)
    if (ownerBundleId === '' || ownerRootPid !== 0 || row?.bundleId === ownerBundleId) return known
    const owner = await link.call('capture-owner', { pid })
    const id = ownField(owner, 'id')
    if (ownField(owner, 'bundleId') === ownerBundleId && typeof id === 'string' && id !== '') return { ...known, coalitionId: id }
    if (!row && verifyWindowOwner?.() === true) return { ...known, rootPid: pid }
    throw codedError('CAPTURE_AUDIO_OWNER_UNAVAILABLE', 'Не удалось определить звуковую группу приложения.')
  }

  interface Target {
    readonly processes: readonly AudioProcessRow[]
    readonly prearmPowerPoint: boolean
    readonly owner: Owner
  }

  async function findTarget(wish: ClaimWish, rows: readonly AudioProcessRow[]): Promise<Target> {
    if (wish.screenCapture) return { processes: [], prearmPowerPoint: false, owner: { coalitionId: '', rootPid: 0 } }
    const { pid, expectedStart } = wish
    const owner = await findOwner(wish, rows)
    let processes = processFamily(rows, pid, { treeOnly: owner.rootPid !== 0, coalitionId: owner.coalitionId })
    let prearmPowerPoint = false
    // A page that pauses has no sound for a while: its browser is listened to all the time, and not only what plays now. The
    // decoders of films never pause theirs.
    const mayPause = owner.rootPid !== 0 && (wish.prearmPowerPoint || wish.bus !== 'material')
    if (processes.length === 0 ? wish.prearmPowerPoint : mayPause) {
      const row = await describe(pid)
      prearmPowerPoint = row.prearmPowerPoint === true && row.pid === pid
      if (prearmPowerPoint) processes = [row, ...processes.filter((one) => one.pid !== pid)]
    }
    if (processes.length === 0) throw codedError('AUDIO_PROCESS_NOT_READY', 'Приложение ещё не создало звуковой выход.')
    if (expectedStart !== undefined && !processes.some((row) => row.pid === pid && row.startedAt === expectedStart))
      throw codedError('AUDIO_PROCESS_REPLACED', 'Приложение перезапущено. Обновите список.')
    return { processes, prearmPowerPoint, owner }
  }

  const entryOf = (wish: ClaimWish, { processes }: Target) =>
    entries
      .all()
      .find((entry) =>
        wish.screenCapture ? entry.screenCapture : !entry.screenCapture && haveCommonProcess(entry.processes, processes),
      )

  async function startNew(entry: ProcessAudioEntry, claimId: string, wish: ClaimWish, rootPid: number): Promise<void> {
    try {
      await entries.startCapture(entry, rootPid)
    } catch (error) {
      if (!comesLater(entry, error)) throw error
      entries.fail(entry, error)
      return
    }
    const claim = entry.claims.get(claimId)
    if (claim && wish.isCurrent?.() === false) entry.claims.set(claimId, { ...claim, enabled: false, takesOutput: false })
    await entries.finishStart(entry)
    if (entry.screenCapture && !isOnAir(entry)) await entries.publish([entry])
  }

  async function addClaim(claimId: string, wish: ClaimWish): Promise<ClaimResult> {
    const isOver = () => wish.observation === true && wish.isCurrent?.() === false
    const over = { ok: false, sourceId: null } as const
    if (isOver()) return over
    const rows = wish.screenCapture ? [] : await refresh()
    if (isOver()) return over
    const target = await findTarget(wish, rows)
    const { processes, prearmPowerPoint, owner } = target
    const existing = entryOf(wish, target)
    const name = wish.screenCapture ? SCREEN_NAME : wish.ownerName || (processes[0]?.name ?? '')
    const entry = existing ?? entries.add({ name, screenCapture: wish.screenCapture ?? false, processes, prearmPowerPoint })
    const claim = claimOf({ ...wish, ownerRootPid: owner.rootPid }, owner.coalitionId)
    entry.claims.set(claimId, claim)
    try {
      await entries.protect(entry)
      if (isMaterialClaim(claim)) await entries.refreshScreens()
      if (entry.screenCapture && !isOnAir(entry)) await entries.publish([entry])
      else if (!existing) await startNew(entry, claimId, wish, owner.rootPid)
      else if (!entry.started || entry.error !== null) await startAgain(entry, owner.rootPid)
      else await entries.sendState(entry)
    } catch (error) {
      entry.claims.delete(claimId)
      if (existing) return entries.undo(entry, error)
      await entries.drop(entry).catch(report)
      throw error
    }
    return { ok: true, sourceId: entry.id }
  }

  /* ------------------------------------------------------------ a claim that is there already */

  async function changeClaim(
    entry: ProcessAudioEntry,
    claimId: string,
    old: ProcessAudioClaim,
    wish: ClaimWish,
  ): Promise<ClaimResult> {
    const ownerRootPid = wish.ownerRootPid || (wish.pid === old.pid ? old.ownerRootPid : 0)
    const claim = claimOf({ ...wish, ownerRootPid }, old.ownerCoalitionId)
    entry.claims.set(claimId, claim)
    try {
      await entries.protect(entry)
      if (isMaterialClaim(claim)) await entries.refreshScreens()
      if (entry.screenCapture && !isOnAir(entry)) await entries.publish([entry])
      else if (!entry.started || entry.error !== null) await startAgain(entry, wish.ownerRootPid ?? 0)
      else await entries.sendState(entry)
    } catch (error) {
      entry.claims.set(claimId, old)
      return entries.undo(entry, error)
    }
    return { ok: true, sourceId: entry.id }
  }

  return Object.freeze({
    refresh,
    set(claimId: string, wish: ClaimWish): Promise<ClaimResult> {
      const entry = entries.ofClaim(claimId)
      const old = entry?.claims.get(claimId)
      return entry && old ? changeClaim(entry, claimId, old, wish) : addClaim(claimId, wish)
    },
    async remove(claimId: string): Promise<ClaimResult> {
      const entry = entries.ofClaim(claimId)
      const claim = entry?.claims.get(claimId)
      if (!entry || !claim) return { ok: true }
      entry.claims.delete(claimId)
      if (isMaterialClaim(claim)) await entries.refreshScreens()
      if (entry.claims.size > 0) {
        await (entry.screenCapture ? entries.publish([entry]) : entries.sendState(entry))
        return { ok: true }
      }
      await entries.drop(entry)
      if (entry.screenCapture) await entries.publish(entries.all())
      return { ok: true }
    },
  })
}

export type ProcessAudioClaiming = ReturnType<typeof createProcessAudioClaiming>
