import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { windowManagerOf } from '#platform/x11/tell-window-manager.ts'
import { connectX } from '#platform/x11/x-connection.ts'
import { createXProperties } from '#platform/x11/x-properties.ts'
import type { Screen } from './screen.ts'
import { until } from './studio.ts'

/**
 * A page of the web: red, and blue as long as somebody is logged in, which a click in its upper half does. A turn of the wheel
 * brings its green end. It plays a tone.
 */
const PAGE = `<!doctype html><meta charset="utf-8"><title>Сайт</title>
<style>body{margin:0} div{height:100vh;background:red} .in div{background:blue} p{margin:0;height:100vh;background:lime}</style>
<div></div><p></p>
<script>
const draw = () => document.documentElement.classList.toggle('in', document.cookie.includes('login'))
draw()
document.querySelector('div').onclick = () => { document.cookie = 'login=1; max-age=9999'; draw() }
const context = new AudioContext()
const tone = new OscillatorNode(context, { frequency: 700 })
tone.connect(new GainNode(context, { gain: 0.3 })).connect(context.destination)
tone.start()
</script>`

/** What lies in its `/secret` wants name and password. With a port it comes back where it was. */
export async function openWebSite(pages: Readonly<Record<string, string>> = {}, port = 0) {
  const asked: string[] = []
  const server = createServer(({ url = '', headers }, response) => {
    asked.push(url)
    response.setHeader('content-type', 'text/html')
    if (url.startsWith('/secret') && headers.authorization !== `Basic ${btoa('name:word')}`)
      return void response.writeHead(401, { 'www-authenticate': 'Basic realm="Site"' }).end()
    response.end(pages[url] ?? PAGE)
  })
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    asked,
    close: () => {
      server.closeAllConnections()
      server.close()
    },
  }
}

/** The browser's window, for a real mouse: places are in pixels from the upper left corner of its page. */
export async function findBrowser({ tool, display }: Screen, slot = 1) {
  // The search fails when any other window closes while it looks.
  const search = () => tool('search', '--onlyvisible', '--name', `Браузер ${slot}`).catch(() => '')
  const ids = (await until(search, { what: 'The window of the browser' })).split('\n')
  const places = await Promise.all(
    ids.map(async (id) => {
      const text = await tool('getwindowgeometry', '--shell', id)
      const read = (name: string) => Number(new RegExp(`^${name}=(-?\\d+)$`, 'm').exec(text)?.[1])
      return { id, x: read('X'), y: read('Y'), height: read('HEIGHT') }
    }),
  )
  const [box] = places.toSorted((a, b) => b.height - a.height)
  if (!box) throw new Error('There is no such browser')
  await tool('windowactivate', '--sync', box.id)
  const point = (x: number, y: number) => tool('mousemove', String(box.x + x), String(box.y + 88 + y))
  return {
    async click(x: number, y: number): Promise<void> {
      await point(x, y)
      await tool('click', '1')
    },
    /** Long enough for whatever the browser would say of the place. */
    async rest(x: number, y: number): Promise<void> {
      await point(x, y)
      await point(x + 1, y)
      await new Promise((waited) => setTimeout(waited, 1500))
    },
    async scroll(x: number, y: number, turns: number): Promise<void> {
      await point(x, y)
      for (let turn = 0; turn < turns; ++turn) await tool('click', '5')
    },
    /** By the address field above the page. */
    async go(address: string): Promise<void> {
      await point(600, -42)
      await tool('click', '1')
      await tool('type', address)
      await tool('key', 'Return')
    },
    /** Whatever stands in front of it: keys would go to a dialog that has just opened. */
    async close(): Promise<void> {
      const x = await connectX(display)
      const properties = createXProperties(x)
      await windowManagerOf(x, properties)(Number(box.id), '_NET_CLOSE_WINDOW')
      // What the server has not read when its client leaves may be lost.
      await properties.readNumbers(x.root, '_NET_ACTIVE_WINDOW')
      x.close()
    },
  }
}
