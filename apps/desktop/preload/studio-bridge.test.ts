import { expect, it, vi } from 'vitest'
import { NO_CAPABILITIES } from '#platform/capabilities.ts'
import type { PageLink } from '#platform/page/page-link.ts'
import { createStudioBridge } from './studio-bridge.ts'

function setUp({ full = false, pageArguments = [] as string[] } = {}) {
  const capabilities = full
    ? { ...NO_CAPABILITIES, mixerClock: true, nativeFrames: true, deckLink: true, hevc: true }
    : NO_CAPABILITIES
  const listeners = new Map<string, Parameters<PageLink['on']>[1]>()
  const invoke = vi.fn<PageLink['invoke']>(async () => 'answer')
  const send = vi.fn<PageLink['send']>()
  const post = vi.fn<(message: unknown) => void>()
  const link: PageLink = {
    pageArguments,
    environment: { capabilities, traceFrames: false },
    invoke,
    send,
    on(channel, listener) {
      listeners.set(channel, listener)
      return () => void listeners.delete(channel)
    },
  }
  return { bridge: createStudioBridge({ link, post, pathFromFile: () => '' }), invoke, send, post, listeners }
}

it('has null for what does not apply here, and every group everywhere', () => {
  const bare = setUp().bridge
  expect(bare).toMatchObject({ macAudioClock: null, programCardPreview: null, deckLink: null })
  expect([bare.recordSettings.supportsHevc, bare.windowControls.nativeTitleBarHidden]).toEqual([false, false])
  const full = setUp({ full: true, pageArguments: ['--lyr2-native-presentation'] }).bridge
  expect(Object.keys(full)).toEqual(Object.keys(bare))
  expect([full.macAudioClock, full.programCardPreview, full.deckLink]).not.toContain(null)
  expect(Object.isFrozen(full) && Object.values(full).every(Object.isFrozen)).toBe(true)
})

it('gives each subscriber a copy of his own over one listener', () => {
  const { bridge, listeners } = setUp()
  const heard: unknown[] = []
  const ends = [1, 2].map(() =>
    bridge.projectEvents.subscribe((event: { title: string }) => {
      heard.push(event.title)
      event.title = 'changed'
    }),
  )
  listeners.get('lyr2:project:event')?.({ title: 'Show' }, [])
  expect(heard).toEqual(['Show', 'Show'])
  ends.forEach((end) => end())
  expect(listeners.size).toBe(0)
})

it('reports a failed PDF command to the journal once and still fails', async () => {
  const { bridge, invoke, post } = setUp()
  const failure = new Error("Error invoking remote method 'lyr2:pdf:command': Error: Нет файла.")
  invoke.mockRejectedValue(failure)
  await expect(bridge.pdfCommands.handle({ type: 'pdf.open.v1', payload: { materialId: 'm1' } })).rejects.toBe(failure)
  const detail = {
    source: 'lyr2:pdf:command',
    commandType: 'pdf.open.v1',
    materialId: 'm1',
    surface: '',
    message: failure.message,
  }
  expect(post.mock.calls).toEqual([[{ type: 'lyr2-command-failed', detail }]])
})

it('sends what the channels expect', async () => {
  const { bridge, invoke, send } = setUp()
  const record = { id: 'r1', container: 'mp4', title: 'not sent' }
  await bridge.recordRecovery.restore(record)
  await bridge.playerFiles.analyzeWaveform('/a.wav')
  await bridge.preferences.write('audio', { volume: 1 })
  bridge.nativePresentation.previewLayout({ width: 3 })
  expect(invoke.mock.calls).toEqual([
    ['lyr2:record-recovery:restore', { id: 'r1', container: 'mp4' }],
    ['player-waveform-analyze', { location: '/a.wav', points: 240 }],
    ['lyr2:preferences:write', 'audio', { volume: 1 }],
  ])
  expect(send.mock.calls).toEqual([['lyr2:native-presentation:layout', { width: 3, view: 'settings' }]])
})
