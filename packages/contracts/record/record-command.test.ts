import { expect, test } from 'vitest'
import { validateRecordCommand } from './record-command.ts'
import { normalizeRecordProfile } from './record-profile.ts'

const usual = { width: 1920, height: 1080, fps: 30, videoBitrateKbps: 12_000, audioBitrateKbps: 256, container: 'mkv' }

test.each([
  [undefined, {}],
  [{ container: '', videoCodec: null }, {}],
  [
    { container: 'MP4', videoCodec: ' HEVC ', videoBitrateKbps: 200_000 },
    { container: 'mp4', videoCodec: 'hevc', videoBitrateKbps: 200_000 },
  ],
])('%j is a whole profile', (profile, changes) => {
  expect(normalizeRecordProfile(profile)).toStrictEqual({ ...usual, ...changes })
})

test.each([
  [null, 'RECORD_WIDTH_INVALID'],
  [{ width: 1920.5 }, 'RECORD_WIDTH_INVALID'],
  [{ width: 1921, height: 5000 }, 'RECORD_HEIGHT_INVALID'],
  [{ height: 1081, fps: 24 }, 'RECORD_DIMENSIONS_EVEN_REQUIRED'],
  [{ fps: 24 }, 'RECORD_FPS_INVALID'],
  [{ videoBitrateKbps: 200_001 }, 'RECORD_VIDEO_BITRATE_INVALID'],
  [{ audioBitrateKbps: 63, container: 'avi' }, 'RECORD_AUDIO_BITRATE_INVALID'],
  [{ container: 'avi', videoCodec: '' }, 'RECORD_CONTAINER_INVALID'],
  [{ container: ' mp4' }, 'RECORD_CONTAINER_INVALID'],
  [{ videoCodec: '' }, 'RECORD_VIDEO_CODEC_INVALID'],
])('%j is refused', (profile, code) => {
  expect(() => normalizeRecordProfile(profile)).toThrow(new Error(code))
})

const frameReference = { sourceId: 'stream-program', revision: 1, materialId: null }

test.each([
  [
    { type: 'record.configure.v1', directory: ' /films ' },
    { directory: '/films', profile: usual },
  ],
  [{ type: 'record.start.v1', programRevision: -1, programPresentation: {}, epochUs: 5 }, {}],
  [{ type: 'record.start.v1', programRevision: '5', frameReference }, {}],
  [{ type: 'record.segment.v1' }, {}],
])('%j passes', (command, additions) => {
  const valid = validateRecordCommand(command)
  expect(valid).toStrictEqual({ ...command, ...additions })
  expect(Object.isFrozen(valid)).toBe(true)
})

test.each([
  [undefined, 'RECORD_COMMAND_TYPE_INVALID'],
  [{ type: 'record.pause.v1' }, 'RECORD_COMMAND_TYPE_INVALID'],
  [{ type: 'record.configure.v1', directory: '  ', profile: null }, 'RECORD_DIRECTORY_REQUIRED'],
  [{ type: 'record.start.v1', frameReference }, 'RECORD_PROGRAM_REQUIRED'],
  [{ type: 'record.start.v1', programRevision: 0, frameReference }, 'RECORD_PROGRAM_REQUIRED'],
  [{ type: 'record.start.v1', programRevision: 5, programPresentation: '' }, 'RECORD_PROGRAM_REQUIRED'],
  [
    { type: 'record.start.v1', programRevision: 5, frameReference: { ...frameReference, sourceId: 'stream-preview' } },
    'RECORD_PROGRAM_REQUIRED',
  ],
])('%j is refused', (command, code) => {
  expect(() => validateRecordCommand(command)).toThrow(new Error(code))
})
