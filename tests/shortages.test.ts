/*
 * Runs the studio in a mount namespace of its own, where shared memory is small and a wrapper
 * takes one feature out of the browser's arguments. The single test walks through both shortages
 * in order: it waits for the warning about titles, takes a red picture, fills the shared memory
 * from outside, waits for the warning about memory, frees it and takes a blue picture. After each
 * warning the picture in the program frame tells whether the show still works.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { addAllOf } from './choose-file.ts'
import { coloursOf, RED } from './colours.ts'
import { startStudio, type Studio, temporaryFolder, until } from './studio.ts'

/** A machine of its own with little shared memory and a browser that has lost an experiment. */
const POOR_MACHINE = `set -e
mount -t tmpfs -o size=1500m tmpfs /dev/shm
mkdir -p "$0/browser"
mount --bind /usr/lib/chromium "$0/browser"
cat > "$0/chromium" <<'END'
#!/bin/sh
for word; do shift; set -- "$@" "$(echo "$word" | sed s/,CanvasDrawElement//)"; done
exec "BROWSER/chromium" "$@"
END
sed -i "s|BROWSER|$0/browser|" "$0/chromium"
chmod +x "$0/chromium"
mount --bind "$0/chromium" /usr/lib/chromium/chromium
exec "$@"`

/**
 * Looks through all open pages again and again, since the warning may come up in any of them; a
 * page that cannot be read counts as empty. The button is clicked in the same step, so the message
 * is gone before the test works on.
 */
const warned = (studio: Studio, what: RegExp) =>
  until(
    async () => {
      for (const page of studio.pages()) {
        const accept = page.locator('#accept, button', { hasText: 'Понятно' }).first()
        if (
          !what.test(
            await page
              .locator('body')
              .innerText()
              .catch(() => ''),
          )
        )
          continue
        await accept.click()
        return true
      }
      return false
    },
    { what: `The warning ${String(what)}` },
  )

// Only there may a test change what a program sees of the machine.
test.runIf(process.getuid?.() === 0)('the operator hears what this machine can not do, and the rest works', async () => {
  const folder = await temporaryFolder()
  const pictures = join(folder, 'pictures')
  await mkdir(pictures)
  for (const color of ['red', 'blue']) {
    const picture = [
      '-f',
      'lavfi',
      '-i',
      `color=${color}:s=1920x1080,format=rgb24`,
      '-frames:v',
      '1',
      join(pictures, `${color}.png`),
    ]
    execFileSync('ffmpeg', ['-v', 'error', ...picture])
  }
  // For sh -c the word after the script is $0, so the folder becomes the place where the script
  // puts its browser wrapper.
  const studio = await startStudio({ folder, under: ['unshare', '--mount', 'sh', '-c', POOR_MACHINE, folder] })
  try {
    await warned(studio, /не может рисовать титры/)
    await addAllOf(studio, pictures)
    const take = async (name: string) => {
      await studio.page.locator('.media-item.ready:visible', { hasText: name }).click()
      await studio.page.locator('#sceneTake').click()
    }
    const onAir = async () => (await coloursOf(studio.page, '#programFrame', [[50, 50]]))[0]
    await take('red.png')
    await expect.poll(onAir).toBe(RED)

    // The root link of the process leads into its mount namespace, so the file fills the small
    // tmpfs there and not the shared memory of the real machine.
    const filling = `/proc/${studio.process.pid}/root/dev/shm/filling`
    // 2G does not fit into 1500m, so head ends with an error as soon as the mount is full; that is
    // the aim, and "|| true" keeps it from failing the test.
    execFileSync('sh', ['-c', `head -c 2G /dev/zero > ${filling} || true`], { stdio: 'ignore' })
    await warned(studio, /Заканчивается память/)
    expect(await onAir()).toBe(RED)
    await rm(filling)
    await take('blue.png')
    await expect.poll(onAir).toBe('0,0,255')
  } finally {
    await studio.dispose()
    await rm(folder, { recursive: true, force: true })
  }
})
