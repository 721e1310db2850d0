/*
 * Checks the link between this process and its pages from both ends. Handlers, ports and worker
 * processes are set up here, while functions given to `page.run` execute inside the page, see its
 * globals instead of this file's variables, and hand back a result to compare. One server serves
 * all tests and handlers stay registered after their test, so every handler needs a channel name
 * of its own. A send returns before the other side has heard of it, hence the many waits.
 */
import { request } from 'node:http'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { PageLink } from '../page/page-link.ts'
import { answerFilePaths } from '../windows/dropped-files.ts'
import { createProcesses } from '../processes/processes.ts'
import { createMessageChannel } from './message-port.ts'
import { type TestPages, startTestPages } from './test-pages.ts'

/** What the test page keeps in its window. */
declare const link: PageLink
/**
 * For the type checker alone: functions run in the page assign these as its globals, and a later
 * `page.run` finds them there.
 */
declare let port: MessagePort
declare let heard: unknown[]
declare let flags: Int32Array
declare const pathFromFile: (file: File) => string

const { processes, dispose: endProcesses } = createProcesses()
let pages: TestPages
beforeAll(async () => {
  pages = await startTestPages()
})
afterAll(async () => {
  endProcesses()
  await pages.dispose()
})

describe('requests', () => {
  it('carry structured copies and the sender of the connection', async () => {
    pages.server.channels.handle('echo', (sender, ...args) => [sender.page.id, sender.mainFrame, ...args])
    const page = await pages.openPage({ pageArguments: ['--a=1'] })
    const result = await page.run(async () => {
      // JSON would lose or refuse each of these: an undefined key vanishes, NaN becomes null, a
      // bigint throws, a Float32Array turns into a plain object.
      const sent = { absent: undefined, nan: NaN, big: 2n ** 80n, samples: new Float32Array([1, 2]) }
      const [id, mainFrame, value, second] = (await link.invoke('echo', sent, 'two')) as [number, boolean, typeof sent, string]
      return {
        sender: [id, mainFrame],
        value: [
          'absent' in value,
          String(value.nan),
          String(value.big),
          value.samples instanceof Float32Array && value.samples[1],
        ],
        second,
        given: [link.pageArguments, link.environment.traceFrames],
        isolated: crossOriginIsolated,
        passLeft: '__studioSecret' in window,
      }
    })
    expect(result).toEqual({
      sender: [page.id, true],
      value: [true, 'NaN', String(2n ** 80n), 2],
      second: 'two',
      given: [['--a=1'], false],
      isolated: true,
      passLeft: false,
    })
  })

  it('fail with the text of the failure alone', async () => {
    pages.server.channels.handle('fails', () => {
      // Class, `code` and `details` stay behind: the failure frame carries text alone, put
      // together behind a fixed `Error:`, whatever was thrown.
      throw Object.assign(new RangeError('[CODE] Нет места.'), { code: 'CODE', details: 1 })
    })
    // The handler succeeds, but encoding its answer throws inside the connection's `try`, so the
    // page still gets a failure instead of waiting for ever.
    pages.server.channels.handle('answers-nonsense', () => () => 1)
    const page = await pages.openPage()
    const failure = (channel: string) => page.run((name) => link.invoke(name).then(String, String), channel)
    expect(await failure('fails')).toBe("Error: Error invoking remote method 'fails': Error: [CODE] Нет места.")
    expect(await failure('nobody')).toMatch(/^Error: Error invoking remote method 'nobody': Error: No handler registered/)
    expect(await failure('answers-nonsense')).toMatch(/A function could not be cloned/)
  })
})

it('starts afresh with a page that loads anew', async () => {
  const page = await pages.openPage()
  let answerLate: ((value: string) => void) | undefined
  pages.server.channels.handle('slow', () => new Promise((resolve) => (answerLate = resolve)))
  pages.server.channels.handle('quick', () => new Promise((resolve) => setTimeout(resolve, 50, 'new')))
  await page.run(() => void link.invoke('slow').catch(() => undefined))
  await vi.waitFor(() => expect(answerLate).toBeDefined())
  const { port1, port2 } = createMessageChannel()
  const closed = new Promise<void>((resolve) => port1.on('close', resolve))
  page.send('port', undefined, [port2])
  await page.load()
  await closed
  const answer = page.run(() => link.invoke('quick'))
  // Both loads number their requests from the beginning, so the two can share an id. The old
  // answer comes after 20 ms, the new one after 50 at the earliest; sent over the new socket,
  // 'old' would be taken for the answer. `reply` drops it because the socket has changed.
  setTimeout(() => answerLate?.('old'), 20)
  expect(await answer).toBe('new')
})

it('keeps one order over answers, notices and ports, and loses nothing under load', async () => {
  const { channels } = pages.server
  const page = await pages.openPage()
  const notices: unknown[] = []
  channels.on('count', (_, payload) => notices.push(payload))
  // Before each answer an event, as a save reports itself before it is answered; every fifth brings a port that speaks.
  channels.handle('work', async (_, index) => {
    // Indexes 0, 3, 6 and so on wait a turn, so answers leave in another order than their requests
    // and must be matched by id.
    if (Number(index) % 3 === 0) await new Promise(setImmediate)
    const { port1, port2 } = createMessageChannel()
    const withPort = Number(index) % 5 === 0
    page.send('event', index, withPort ? [port2] : [])
    if (withPort) port1.postMessage(`port ${index}`)
    return index
  })
  const result = await page.run(async () => {
    const swapped: unknown[] = []
    const events = new Set<unknown>()
    let spoken = 0
    link.on('event', (index, [own]) => {
      events.add(index)
      if (!own) return
      own.onmessage = ({ data }) => {
        if (data === `port ${index as number}`) spoken++
        else swapped.push(data)
      }
    })
    await Promise.all(
      Array.from({ length: 4000 }, async (_, index) => {
        // Runs before the first `await` of each call, so notices leave as 0 to 3999 in order,
        // which the comparison with `notices` relies on.
        link.send('count', index)
        if ((await link.invoke('work', index)) !== index || !events.has(index)) swapped.push(index)
      }),
    )
    // Indexes 0, 5 and so on up to 3995 bring a port, 800 in all. Their texts may come after the
    // last answer; a lost one keeps this loop going until the test times out.
    while (spoken < 800) await new Promise((resolve) => setTimeout(resolve, 20))
    return { swapped, events: events.size, spoken }
  })
  expect(result).toEqual({ swapped: [], events: 4000, spoken: 800 })
  expect(notices).toEqual(Array.from({ length: 4000 }, (_, index) => index))
})

describe('ports', () => {
  // Run in a page before a port is sent to it. Assigning `onmessage` starts the port, and posting
  // 'early' at once tests that a message is kept until the far end listens.
  const listen = () => {
    heard = []
    link.on('port', (_, [own]) => {
      if (!own) return
      port = own
      port.onmessage = ({ data }) => heard.push(data)
      port.addEventListener('close', () => heard.push('closed'))
      port.postMessage('early')
    })
  }

  it('join a page and this process', async () => {
    const page = await pages.openPage()
    await page.run(listen)
    const { port1, port2 } = createMessageChannel()
    const heardHere: unknown[] = []
    port1.on('message', (message) => heardHere.push(message))
    port1.on('close', () => heardHere.push('closed'))
    port1.postMessage({ first: 1 })
    page.send('port', undefined, [port2])
    port1.postMessage('second')
    await vi.waitFor(async () => expect(await page.run(() => heard)).toEqual([{ first: 1 }, 'second']))
    expect(heardHere).toEqual([])
    // Listeners alone do not start port1. Only `start` tells the connection holding port2 that
    // somebody listens here, and then 'early' comes through.
    port1.start()
    await vi.waitFor(() => expect(heardHere).toEqual(['early']))
    await page.run(() => {
      // The close follows at once and must not overtake 'last': that would leave ['early',
      // 'closed'].
      port.postMessage('last')
      port.close()
    })
    await vi.waitFor(() => expect(heardHere).toEqual(['early', 'last', 'closed']))
  })

  it('reach a worker of a page whose own thread is busy', async () => {
    const page = await pages.openPage()
    await page.run(() => {
      // Two shared numbers: the page sets the first when it begins to block, the worker sets the
      // second when a message reaches it after that.
      flags = new Int32Array(new SharedArrayBuffer(8))
      const script = `onmessage = ({ data: [port, flags] }) => {
        port.onmessage = () => Atomics.load(flags, 0) ? Atomics.store(flags, 1, 1) : port.postMessage('here')
      }`
      const worker = new Worker(URL.createObjectURL(new Blob([script])))
      link.on('port', (_, [own]) => worker.postMessage([own, flags], [own!]))
    })
    const { port1, port2 } = createMessageChannel()
    const isThere = new Promise((resolve) => port1.on('message', resolve))
    port1.start()
    page.send('port', undefined, [port2])
    const speaking = setInterval(() => port1.postMessage('again'), 20)
    // The worker's 'here' proves that the port has arrived there; blocking the page earlier could
    // hold up the transfer itself.
    await isThere
    const isReached = await page.run(() => {
      Atomics.store(flags, 0, 1)
      // Blocks the page's thread without a pause, for at most 20 seconds. A message that had to
      // pass through this thread could not arrive now, so the second flag proves a way around it.
      for (const end = performance.now() + 20_000; !Atomics.load(flags, 1) && performance.now() < end;);
      return Atomics.load(flags, 1) === 1
    })
    clearInterval(speaking)
    expect(isReached).toBe(true)
  })

  it('join two pages', async () => {
    const both = [await pages.openPage(), await pages.openPage()] as const
    const { port1, port2 } = createMessageChannel()
    await Promise.all(both.map((page) => page.run(listen)))
    both[0].send('port', undefined, [port1])
    // The second handover finds port1 held and calls `join`. Neither side is a worker process that
    // takes a road, so both ends are opened and messages pass through this process.
    both[1].send('port', undefined, [port2])
    for (const page of both) await vi.waitFor(async () => expect(await page.run(() => heard)).toEqual(['early']))
    await both[0].run(() => port.close())
    await vi.waitFor(async () => expect(await both[1].run(() => heard)).toEqual(['early', 'closed']))
  })

  // Runs in the worker process and sees nothing of this file. For each port it sends three
  // samples, then echoes what comes, so a page that used `listen` hears two messages: the samples
  // and the echo of 'early'.
  const WORKER = `parentPort.on('message', (message, [port]) => {
    if (message === 'die') process.exit(3)
    if (!port) return
    port.on('message', (data) => port.postMessage(['back', data]))
    port.on('close', () => parentPort.postMessage('port closed'))
    port.postMessage(new Float32Array([1, 2, 3]))
    port.start()
  })`

  // The later handover calls `join` with its own holder as `one`. With the page first, `one` is
  // the process and the second branch opens the road; with the process first, it is the first
  // branch.
  it.each(['page first', 'process first'])('join a page and a worker process past this one, %s', async (order) => {
    const page = await pages.openPage()
    await page.run(listen)
    const worker = processes.fork(await pages.worker(WORKER), { displayName: 'Echo' })
    const said: unknown[] = []
    worker.on('message', (message) => said.push(message))
    const ended = new Promise((resolve) => worker.on('exit', resolve))
    const { port1, port2 } = createMessageChannel()
    const steps = [() => page.send('port', undefined, [port1]), () => worker.postMessage('port', [port2])]
    for (const step of order === 'page first' ? steps : steps.reverse()) {
      step()
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
    const arrived = () => heard.map((one) => (one instanceof Float32Array ? `samples ${one.join()}` : one))
    await vi.waitFor(async () => expect(await page.run(arrived)).toEqual(['samples 1,2,3', ['back', 'early']]))

    if (order === 'page first') {
      await page.run(() => port.close())
      await vi.waitFor(() => expect(said).toEqual(['port closed']))
      worker.kill()
    } else {
      // Nobody closes the port here: the page must hear of it through the end of the process.
      worker.postMessage('die')
      expect(await ended).toBe(3)
      await vi.waitFor(async () => expect((await page.run(arrived)).at(-1)).toBe('closed'))
    }
  })

  it('go on for as long as they are wanted, however many others come and go', async () => {
    const page = await pages.openPage()
    const worker = processes.fork(await pages.worker(WORKER), { displayName: 'Echo' })
    let closed = 0
    worker.on('message', () => closed++)
    await page.run(listen)
    const join = async () => {
      await page.run(() => void (heard = []))
      const { port1, port2 } = createMessageChannel()
      page.send('port', undefined, [port1])
      worker.postMessage('port', [port2])
      await vi.waitFor(async () => expect(await page.run(() => heard.length)).toBe(2))
    }
    await join()
    // `listen` puts each new port into `port`, so the first needs a name of its own to outlive the
    // loop.
    await page.run(() => void Reflect.set(globalThis, 'lasting', port))
    for (let others = 0; others < 60; others++) {
      await join()
      await page.run(() => port.close())
    }
    await vi.waitFor(() => expect(closed).toBe(60))
    const answer = () =>
      new Promise((resolve) => {
        const lasting = Reflect.get(globalThis, 'lasting') as MessagePort
        lasting.onmessage = ({ data }) => resolve(data)
        lasting.postMessage('still there')
      })
    expect(await page.run(answer)).toEqual(['back', 'still there'])
    worker.kill()
  }, 300_000)
})

it('tells a page where the files lie that are dropped on it', async () => {
  const page = await pages.openPage()
  await answerFilePaths(page.session)
  await page.run(() => {
    heard = []
    document.body.style.height = '300px'
    // A drop is delivered only where `dragover` was cancelled. The body is 300 px high, so y 50
    // hits it and y 500 does not.
    document.body.addEventListener('dragover', (event) => event.preventDefault())
    document.body.addEventListener('drop', ({ clientX, dataTransfer }) => {
      heard.push(clientX, ...Array.from(dataTransfer?.files ?? [], (file) => [file.name, pathFromFile(file)]))
    })
  })
  const data = { items: [], files: ['/etc/hostname', '/etc/hosts'], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await page.session.send('Input.dispatchDragEvent', { type, x: 50, y: 50, data })
  }
  const expected = [50, ['hostname', '/etc/hostname'], ['hosts', '/etc/hosts']]
  await vi.waitFor(async () => expect(await page.run(() => heard)).toEqual(expected))
  // Beside the target: the page stays what it is.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await page.session.send('Input.dispatchDragEvent', { type, x: 50, y: 500, data })
  }
  // That nothing happens can not be awaited, hence the pause. The three entries are those of the
  // first drop: the x and two pairs.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(await page.run(() => [location.pathname, heard.length])).toEqual(['/operator/index.html', 3])
})

describe('strangers', () => {
  interface Visit {
    readonly path?: string
    readonly headers?: Record<string, string | undefined>
  }

  it('get nothing', async () => {
    const { server } = pages
    const page = await pages.openPage()
    const cookie = `${page.cookie.name}=${page.cookie.value}`
    const own = { host: 'studio.localhost', cookie }
    const visit = ({ path = '/operator/index.html', headers }: Visit) =>
      new Promise((resolve, reject) => {
        request({ port: server.port, path, headers }, (response) => {
          response.resume()
          resolve(response.statusCode)
        })
          .on('error', reject)
          .end()
      })
    // Not the page's `link`: this one opens a socket from here and gives 'open' or the status of
    // the refusal.
    const link = (path: string, headers: Record<string, string>) =>
      new Promise((resolve) => {
        const socket = new WebSocket(`ws://127.0.0.1:${server.port}${path}`, { headers })
        socket.on('open', () => resolve('open'))
        socket.on('unexpected-response', (_, response) => resolve(response.statusCode))
        socket.on('error', () => undefined)
      })

    // These headers are accepted, which gives the refusals below their meaning: each of the next
    // four changes one thing.
    expect(await visit({ headers: own })).toBe(200)
    expect(await visit({ headers: { host: own.host } })).toBe(403)
    expect(await visit({ headers: { ...own, cookie: `${page.cookie.name}=guess` } })).toBe(403)
    expect(await visit({ headers: { cookie, host: `127.0.0.1:${server.port}` } })).toBe(403)
    expect(await visit({ headers: { ...own, origin: 'http://elsewhere.example' } })).toBe(403)
    // Node sends the path as written, without resolving its dots. The headers are right, so the
    // answer is 404 and not 403.
    expect(await visit({ headers: own, path: '/../../../../etc/passwd' })).toBe(404)
    expect(await visit({ headers: own, path: '/%2e%2e/%2e%2e/%2e%2e/%2e%2e/etc/passwd' })).toBe(404)

    const origin = 'http://studio.localhost'
    const { secret } = JSON.parse(page.secret) as { secret: string }
    // Cookie, host and origin fit, but the page used up this secret when it linked up.
    expect(await link(`/link/${secret}`, { ...own, origin })).toBe(403)
    const next = page.admit()
    const fresh = `/link/${(JSON.parse(next.secret) as { secret: string }).secret}`
    expect(await link(fresh, { host: own.host, origin })).toBe(403)
    expect(await link('/link/', { ...own, origin })).toBe(403)
  })

  it('in a frame of the page are without a link', async () => {
    const page = await pages.openPage()
    const state = await page.run(async () => {
      const frame = document.createElement('iframe')
      frame.src = '/operator/index.html'
      document.body.append(frame)
      await new Promise((resolve) => (frame.onload = resolve))
      // The title proves that the frame has loaded, without which a missing `link` would mean
      // nothing.
      return [frame.contentDocument?.title, 'link' in (frame.contentWindow ?? {})]
    })
    expect(state).toEqual(['Test', false])
  })
})
