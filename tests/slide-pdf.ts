import { execFile } from 'node:child_process'
import { rm, writeFile } from 'node:fs/promises'
import { promisify } from 'node:util'
import { findChromium } from '#platform/browser/chromium.ts'

/** Prints slides as a speaker would: each has a colour of its own, three or six digits, and a word. */
export async function printSlides(path: string, colours: readonly string[]): Promise<void> {
  const html = `${path}.html`
  const page = (colour: string) => `<div style="background:#${colour};height:540px;page-break-after:always">Текст</div>`
  await writeFile(html, `<style>@page{size:960px 540px;margin:0}body{margin:0}</style>${colours.map(page).join('')}`)
  await promisify(execFile)(findChromium(), [
    ...['--headless', '--no-sandbox', '--no-pdf-header-footer', `--print-to-pdf=${path}`],
    html,
  ])
  await rm(html)
}
