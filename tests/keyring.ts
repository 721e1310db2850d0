/*
 * Starts a D-Bus session with a keyring daemon whose files lie in a temporary folder, apart from
 * the user's own.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A desktop session of its own with an unlocked keyring. Programs find it by `environment`. */
export async function openKeyring() {
  const home = mkdtempSync(join(tmpdir(), 'lyr-keyring-'))
  // The session's address is the only output, and cat then keeps the session alive until its input
  // ends.
  const script = 'printf pw | gnome-keyring-daemon --unlock --components=secrets >/dev/null; echo $DBUS_SESSION_BUS_ADDRESS; cat'
  const own = { HOME: home, XDG_DATA_HOME: home, XDG_RUNTIME_DIR: home }
  const session = spawn('dbus-run-session', ['--', 'sh', '-c', script], {
    env: { ...process.env, ...own },
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  const ended = new Promise((resolve) => session.once('exit', resolve))
  const address = await new Promise<Buffer>((resolve) => session.stdout.once('data', resolve))
  return {
    environment: { DBUS_SESSION_BUS_ADDRESS: address.toString().trim() },
    // Closing the input ends cat and with it the session; only then is its folder removed.
    async close() {
      session.stdin.end()
      await ended
      rmSync(home, { recursive: true, force: true })
    },
  }
}
