import { execFile } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { USAGE_PAGE } from '#contracts/clicker/clicker-binding.ts'
import type { ClickerDevice, ClickerInput, ClickerInputEvent, ClickerPermission } from '#contracts/clicker/clicker-device.ts'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { ClickerComponent, ClickerNode, ClickerPress } from '#native/clicker/index.ts'
import { listReceiverNodes, type ReceiverNode } from './receivers.ts'

export interface ClickerInputOptions {
  readonly component: ClickerComponent
  readonly listNodes?: () => readonly ReceiverNode[]
  readonly folder?: string
}

const run = promisify(execFile)
const BEAT_MS = 8
/** The rights to a device come a moment after the device. */
const LOOK_MS = 1000

/** Gives one kind of receiver to whoever sits at the screen, and no other keyboard to anybody. The rights are there when it ends. */
const GRANT = `
case "$1$2" in *[!0-9a-f]*) exit 2;; esac
printf 'SUBSYSTEM=="input", KERNEL=="event*", ATTRS{id/vendor}=="%s", ATTRS{id/product}=="%s", TAG+="uaccess"\\n' "$1" "$2" \
  > /etc/udev/rules.d/70-studio-clicker-$1-$2.rules
udevadm control --reload && udevadm trigger --action=change --subsystem-match=input && udevadm settle --timeout=5`

const NO_ACCESS = 'Нет доступа к приёмнику кликера. Разрешите его один раз: понадобится пароль администратора.'
const TAKEN = 'Приёмник кликера занят другой программой.'
const LAST_KEYBOARD = 'Это единственная клавиатура компьютера. Подключите ещё одну, чтобы отдать эту Студии.'
const IS_KEYBOARD = 'На этом устройстве печатают: это клавиатура, а не кликер. Студия её отпустила.'
/** Clickers have a letter or two for a black or white screen, and some a few more for their pens. */
const MOST_LETTERS = 4
/** Those pressed in the course of an evening make no word. */
const WORD_MS = 10_000

const isLetter = ({ usagePage, usage }: ClickerPress) => usagePage === USAGE_PAGE.keyboard && usage >= 4 && usage <= 29
const hex = (value: number) => value.toString(16).padStart(4, '0')

/** Reads receivers as Linux' own input devices. */
export function createClickerInput({
  component,
  listNodes = listReceiverNodes,
  folder = '/dev/input',
}: ClickerInputOptions): ClickerInput {
  const open = new Map<string, { readonly node: ClickerNode; readonly place: string }>()
  let endings: readonly (() => void)[] = []

  function devices(): readonly ClickerDevice[] {
    const receivers = listNodes().map(({ receiver }) => receiver)
    return [...new Map(receivers.filter(({ builtIn }) => !builtIn).map((one) => [one.id, one])).values()]
  }
  const nodesOf = ({ id }: ClickerDevice) => listNodes().filter(({ receiver }) => receiver.id === id)

  function isReadable({ name }: ReceiverNode): boolean {
    try {
      accessSync(join(folder, name), constants.R_OK)
      return true
    } catch {
      return false
    }
  }

  function permissionFor(device: ClickerDevice | null | undefined): ClickerPermission {
    return !device || nodesOf(device).every(isReadable) ? 'granted' : 'denied'
  }

  /** A receiver looks like a full keyboard: the last one in reach stays the operator's. */
  function assertNotLast(device: ClickerDevice): void {
    const isOther = ({ writes, receiver }: ReceiverNode) => writes && receiver.id !== device.id
    if (nodesOf(device).length > 0 && !listNodes().some(isOther)) throw codedError('CLICKER_LAST_KEYBOARD', LAST_KEYBOARD)
  }

  function openNode({ name, place }: ReceiverNode): void {
    try {
      open.set(name, { node: new component.ClickerNode(join(folder, name)), place })
    } catch (error) {
      const code = errorCode(error)
      if (code === 'EACCES') throw codedError('CLICKER_ACCESS_DENIED', NO_ACCESS, { cause: error })
      if (code === 'EBUSY') throw codedError('CLICKER_BUSY', TAKEN, { cause: error })
      // It was unplugged at this moment.
    }
  }

  function stop(): void {
    for (const end of endings) end()
    endings = []
    for (const { node } of open.values()) node.close()
    open.clear()
  }

  function start(device: ClickerDevice, listener: (event: ClickerInputEvent) => void) {
    stop()
    assertNotLast(device)
    const deviceId = device.id
    /** A clicker looks like a whole keyboard; what is typed on it tells them apart. */
    const letters = new Set<number>()
    const countOf = () => new Set([...open.values()].map(({ place }) => place)).size
    const tellCount = () => listener({ type: 'device', deviceId, connectedCount: countOf() })

    function look(): void {
      const before = countOf()
      for (const node of nodesOf(device)) if (!open.has(node.name)) openNode(node)
      if (countOf() !== before) tellCount()
    }

    function read(): void {
      let isOneGone = false
      for (const [name, { node }] of open) {
        let presses: readonly ClickerPress[] = []
        try {
          presses = node.read()
        } catch {
          node.close()
          isOneGone = open.delete(name)
        }
        for (const press of presses) {
          if (isLetter(press)) letters.add(press.usage)
          listener({ type: 'input', deviceId, ...press })
        }
      }
      if (isOneGone) tellCount()
      if (letters.size <= MOST_LETTERS) return
      stop()
      listener({ type: 'error', deviceId, code: 'CLICKER_IS_KEYBOARD', message: IS_KEYBOARD })
    }

    try {
      for (const node of nodesOf(device)) openNode(node)
    } catch (error) {
      stop()
      throw error
    }
    const lookAgain = () => {
      try {
        look()
      } catch (error) {
        // The rights may still come.
        if (errorCode(error) !== 'CLICKER_ACCESS_DENIED')
          listener({ type: 'error', deviceId, code: errorCode(error) ?? 'CLICKER_DEVICE_LOST', message: errorMessage(error) })
      }
    }
    const forgetWord = () => letters.clear()
    const timers = [setInterval(read, BEAT_MS), setInterval(lookAgain, LOOK_MS), setInterval(forgetWord, WORD_MS)]
    endings = timers.map((timer) => () => clearInterval(timer))
    return { active: true, connectedCount: countOf() }
  }

  return {
    devices,
    async permission(request, device) {
      const before = permissionFor(device)
      if (!request || before === 'granted' || !device) return before
      // Refused, or there is nobody who could be asked: it stays as it is.
      await run('pkexec', ['/bin/sh', '-c', GRANT, 'studio', hex(device.vendorId), hex(device.productId)]).catch(() => undefined)
      return permissionFor(device)
    },
    start,
    stop,
  }
}
