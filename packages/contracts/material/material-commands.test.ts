/*
 * Pins down how the validators of material commands accept, refuse and normalize, down to the
 * exact codes and messages. Small builders make commands in the three envelope forms in use, and
 * tables then run them through the validators. Many refused inputs are wrong in two ways at once,
 * which fixes the order of the checks as well as their result. The later tests cover normalized
 * output, the create functions and the capture mode helpers.
 */
import { expect, test } from 'vitest'
import { createAudioMaterialSeekCommand, validateAudioMaterialCommand } from './audio-material-command.ts'
import { createCaptureAddCommand, validateCaptureCommand } from './capture-command.ts'
import { isDeckLinkCaptureSource, normalizeCaptureMode, supportsManualCaptureMode } from './capture-mode.ts'
import { createImageCommand, validateImageCommand } from './image-command.ts'
import {
  createImageFolderImportCommand,
  createImageFolderSelectCommand,
  validateImageFolderCommand,
} from './image-folder-command.ts'
import { materialImportPayload } from './material-import.ts'
import { createMaterialSettingsUpdateCommand, validateMaterialSettingsCommand } from './material-settings-command.ts'
import { validateMidiCommand } from './midi-command.ts'

/**
 * Has no correlationId on purpose: the builders below add one only where a command needs it, and
 * the create functions are tested on what they do without it.
 */
const stamp = { commandId: 'c', createdAt: 'now' }
const m = { materialId: 'm' }

/**
 * The form of image and folder commands. Their validators insist on a filled correlationId, so it
 * is set here.
 */
const command = (type: string, payload?: unknown) => ({ type, ...stamp, correlationId: 'c', payload })
/**
 * The form of audio material and material settings commands: they carry a version, and a
 * correlationId may be absent.
 */
const versioned = (type: string, payload?: unknown) => ({ type, version: 1, ...stamp, payload })
/**
 * Puts the fields beside the type instead of under a payload, as MIDI commands need. Capture
 * commands use it too and pass their payload as one of the fields.
 */
const flat = (type: string, fields?: object) => ({ type, ...stamp, ...fields })

/**
 * Called without an argument it gives a command whose payload is undefined, which serves to reach
 * the payload refusal.
 */
const folderImport = (payload?: unknown) => command('material.image-folder.import.v1', payload)
const select = (payload: object) => command('image-folder.item.select.v1', { ...m, ...payload })
const folderPlayback = (payload: object) => command('image-folder.playback.control.v1', { ...m, ...payload })
/**
 * The patch is not defaulted, so a row can pass [] or leave it out and the validator sees just
 * that.
 */
const folderSettings = (patch?: unknown) => command('image-folder.settings.update.v1', { ...m, patch })
const imageImport = (payload?: unknown) => command('material.image.import.v1', payload)
/**
 * The verb goes into the middle of the type: 'seek' gives 'audio-material.seek.v1'. Import and
 * removal have types of another pattern and are built with versioned directly.
 */
const audio = (verb: string, payload?: object) => versioned(`audio-material.${verb}.v1`, { ...m, ...payload })
const audioSettings = (patch?: unknown) => audio('settings', { patch })
const captureAdd = (payload?: unknown) => flat('capture.source.add.v1', { payload })
const settings = (patch?: unknown) => versioned('material.settings.update.v1', { ...m, patch })
const pads = { deviceIdentity: 'd', profileId: 'p' }
/**
 * A complete valid mapping. Rows spread it and spoil one part, so that the refusal can come only
 * from that part. Channel 0 is valid.
 */
const mapping = { ...pads, mappingId: 'm', action: 'take', control: { type: 'cc', channel: 0, number: 7 } }
const midi = (type: string, fields?: object) => flat(`midi.${type}.v1`, fields)

/**
 * Wide enough to hold validators with different results in one table.
 */
type Validate = (value: unknown) => unknown

// These rows sit on the edges of what is allowed: a purpose of null, 'toggle-loop' without a
// surface, an empty folder patch, the shortest interval of 250 ms, a transition of 0 ms and page
// index 0. The capture rows show that an addition needs no source and that settings may be empty,
// and the mapping row that an additional field does no harm.
test.each<[Validate, object]>([
  [validateImageFolderCommand, folderImport({ location: '/a', catalogScope: 'physical-2' })],
  [validateImageFolderCommand, select({ index: 1, surface: 'physical-3', purpose: null })],
  [validateImageFolderCommand, folderPlayback({ action: 'toggle-loop' })],
  [validateImageFolderCommand, folderSettings({})],
  [
    validateImageFolderCommand,
    folderSettings({ shuffle: true, intervalMs: 250, transitionType: 'wipe', transitionDurationMs: 0 }),
  ],
  [validateImageCommand, command('material.image.remove.v1', m)],
  [validateCaptureCommand, captureAdd({ catalogScope: 'stream' })],
  [validateCaptureCommand, flat('capture.source.settings.v1', { payload: {} })],
  [validateMidiCommand, midi('mapping.set', { ...mapping, payload: [1] })],
  [validateMidiCommand, midi('pad-page.select', { ...pads, pageIndex: 0 })],
])('%o hands %j on as it is', (validate, valid) => {
  // Compares identity, not content. A validator that returned an equal copy would fail here; those
  // for audio material and material settings do return new objects and are tested further down.
  expect(validate(valid)).toBe(valid)
})

/**
 * Pairs of code and message, spread into the rows below. Without as const they would be arrays of
 * unknown length, which the compiler does not accept as the two text places of a row.
 */
const SCOPE = ['MATERIAL_CATALOG_SCOPE_INVALID', 'Неизвестная область добавления материала.'] as const
const FOLDER_SURFACE = ['IMAGE_FOLDER_SURFACE_INVALID', 'Нужно указать Preview или Program.'] as const
const CONTROL = ['MIDI_CONTROL_INVALID', 'Канал и контрол МИДИ обязательны.'] as const

// A row with two mistakes shows which check comes first. Folder settings go by a fixed order: {
// shuffle: 1, loop: 1 } is refused for loop. Material settings go by the order of the patch: name
// before fit names the name, fit before name names the fit. MIDI looks at commandId before the
// type, while image commands refuse an unknown type without a stamp. Types such as 'valueOf' and
// 'toString' exist on plain objects by inheritance and must still count as unknown. JSON.parse is
// needed for __proto__, since a literal would not create that key.
test.each<[Validate, unknown, string, string, object?]>([
  [validateImageFolderCommand, [], 'IMAGE_FOLDER_COMMAND_INVALID', 'Команда папки изображений должна быть объектом.'],
  [
    validateImageFolderCommand,
    { type: 'valueOf' },
    'IMAGE_FOLDER_COMMAND_UNSUPPORTED',
    'Команда папки изображений не поддерживается.',
  ],
  [
    validateImageFolderCommand,
    { ...folderImport(), correlationId: '' },
    'IMAGE_FOLDER_COMMAND_FIELD_INVALID',
    'Поле correlationId обязательно.',
  ],
  [validateImageFolderCommand, folderImport(), 'IMAGE_FOLDER_PAYLOAD_INVALID', 'Нужны параметры команды папки изображений.'],
  [
    validateImageFolderCommand,
    folderImport({ catalogScope: 'x' }),
    'IMAGE_FOLDER_LOCATION_REQUIRED',
    'Для импорта требуется папка.',
  ],
  [validateImageFolderCommand, folderImport({ location: '/a', catalogScope: null }), ...SCOPE],
  [
    validateImageFolderCommand,
    command('material.image-folder.remove.v1', {}),
    'IMAGE_FOLDER_MATERIAL_REQUIRED',
    'Требуется materialId.',
  ],
  [
    validateImageFolderCommand,
    select({ purpose: 'fun', index: 0 }),
    'IMAGE_FOLDER_SELECT_PURPOSE_INVALID',
    'Неизвестный режим выбора фотографии.',
  ],
  [
    validateImageFolderCommand,
    select({ index: 0 }),
    'IMAGE_FOLDER_INDEX_INVALID',
    'Номер изображения должен быть целым числом от 1.',
  ],
  [
    validateImageFolderCommand,
    select({ index: 1.5 }),
    'IMAGE_FOLDER_INDEX_INVALID',
    'Номер изображения должен быть целым числом от 1.',
  ],
  [validateImageFolderCommand, select({ index: 1 }), ...FOLDER_SURFACE],
  [validateImageFolderCommand, folderPlayback({ action: 'fly' }), 'IMAGE_FOLDER_ACTION_INVALID', 'Действие не поддерживается.'],
  [validateImageFolderCommand, folderPlayback({ action: 'play' }), ...FOLDER_SURFACE],
  [validateImageFolderCommand, folderSettings([]), 'IMAGE_FOLDER_SETTINGS_INVALID', 'Нужны настройки папки.'],
  [
    validateImageFolderCommand,
    folderSettings({ loop: 1, volume: 1 }),
    'IMAGE_FOLDER_SETTING_UNSUPPORTED',
    'Настройка не поддерживается.',
    { key: 'volume' },
  ],
  [
    validateImageFolderCommand,
    folderSettings({ loop: 1, autoplay: 1 }),
    'IMAGE_FOLDER_AUTOPLAY_INVALID',
    'Автопоказ должен быть логическим значением.',
  ],
  [
    validateImageFolderCommand,
    folderSettings({ shuffle: 1, loop: 1 }),
    'IMAGE_FOLDER_LOOP_INVALID',
    'Цикл должен быть логическим значением.',
  ],
  [
    validateImageFolderCommand,
    folderSettings({ intervalMs: 1, shuffle: 1 }),
    'IMAGE_FOLDER_SHUFFLE_INVALID',
    'Случайный порядок должен быть логическим значением.',
  ],
  [
    validateImageFolderCommand,
    folderSettings({ intervalMs: 249 }),
    'IMAGE_FOLDER_INTERVAL_INVALID',
    'Интервал должен быть от 250 мс до 1 часа.',
  ],
  [
    validateImageFolderCommand,
    folderSettings({ transitionType: 'iris' }),
    'IMAGE_FOLDER_TRANSITION_INVALID',
    'Переход не поддерживается.',
  ],
  [
    validateImageFolderCommand,
    folderSettings({ transitionDurationMs: 10_001 }),
    'IMAGE_FOLDER_TRANSITION_DURATION_INVALID',
    'Длительность перехода должна быть от 0 до 10 секунд.',
  ],

  [validateImageCommand, 'x', 'IMAGE_COMMAND_INVALID', 'Команда IMAGE должна быть объектом.'],
  [validateImageCommand, { type: 'x' }, 'IMAGE_COMMAND_UNSUPPORTED', 'Команда IMAGE не поддерживается.', { type: 'x' }],
  [
    validateImageCommand,
    { ...imageImport(), createdAt: 1 },
    'IMAGE_COMMAND_FIELD_INVALID',
    'Поле createdAt обязательно.',
    { field: 'createdAt' },
  ],
  [validateImageCommand, imageImport([]), 'IMAGE_PAYLOAD_INVALID', 'payload IMAGE должен быть объектом.'],
  [validateImageCommand, imageImport({ catalogScope: 'x' }), 'IMAGE_LOCATION_REQUIRED', 'Для импорта IMAGE требуется location.'],
  [validateImageCommand, imageImport({ location: '/a', catalogScope: 'physical-3' }), ...SCOPE],
  [
    validateImageCommand,
    command('material.image.remove.v1', {}),
    'IMAGE_MATERIAL_REQUIRED',
    'Для удаления IMAGE требуется materialId.',
  ],

  [validateCaptureCommand, null, 'CAPTURE_COMMAND_INVALID', 'Команда источника не поддерживается.'],
  [validateCaptureCommand, { type: 'toString' }, 'CAPTURE_COMMAND_INVALID', 'Команда источника не поддерживается.'],
  [validateCaptureCommand, { ...captureAdd(), createdAt: '' }, 'CAPTURE_COMMAND_FIELD_INVALID', 'Поле createdAt обязательно.'],
  [validateCaptureCommand, captureAdd(), 'CAPTURE_PAYLOAD_INVALID', 'payload обязателен.'],
  [validateCaptureCommand, captureAdd({ catalogScope: 'x' }), ...SCOPE],

  [
    validateMaterialSettingsCommand,
    null,
    'MATERIAL_SETTINGS_COMMAND_UNSUPPORTED',
    'Команда настроек материала не поддерживается.',
  ],
  [
    validateMaterialSettingsCommand,
    { ...settings(), version: 2 },
    'MATERIAL_SETTINGS_COMMAND_UNSUPPORTED',
    'Команда настроек материала не поддерживается.',
  ],
  [
    validateMaterialSettingsCommand,
    { ...settings(), createdAt: '' },
    'MATERIAL_SETTINGS_INVALID',
    'createdAt должен быть строкой.',
    { name: 'createdAt' },
  ],
  [
    validateMaterialSettingsCommand,
    { ...settings(), payload: null },
    'MATERIAL_SETTINGS_INVALID',
    'materialId должен быть строкой.',
  ],
  [validateMaterialSettingsCommand, settings([]), 'MATERIAL_SETTINGS_INVALID', 'patch должен быть объектом.'],
  [validateMaterialSettingsCommand, settings({}), 'MATERIAL_SETTINGS_EMPTY', 'Нет настроек для изменения.'],
  [validateMaterialSettingsCommand, settings({ name: 1, fit: 'fill' }), 'MATERIAL_SETTINGS_INVALID', 'name должен быть строкой.'],
  [
    validateMaterialSettingsCommand,
    settings({ fit: 'fill', name: 1 }),
    'MATERIAL_SETTINGS_INVALID',
    'Неизвестный режим показа.',
    { value: 'fill' },
  ],
  [validateMaterialSettingsCommand, settings({ background: '' }), 'MATERIAL_SETTINGS_INVALID', 'background должен быть строкой.'],
  [
    validateMaterialSettingsCommand,
    settings({ audioInputSourceId: null }),
    'MATERIAL_SETTINGS_INVALID',
    'Аудиовход должен быть строкой.',
  ],
  [
    validateMaterialSettingsCommand,
    settings({ audioInputIndependent: 1 }),
    'MATERIAL_SETTINGS_INVALID',
    'Состояние аудиовхода должно быть логическим.',
  ],
  [
    validateMaterialSettingsCommand,
    settings({ audioRoutes: {} }),
    'MATERIAL_AUDIO_ROUTES_INVALID',
    'Укажите маршруты: эфир, запись, трансляция и мониторинг.',
  ],
  [
    validateMaterialSettingsCommand,
    settings({ rotate: 361 }),
    'MATERIAL_SETTINGS_INVALID',
    'rotate вне допустимого диапазона.',
    { name: 'rotate', value: 361 },
  ],
  [
    validateMaterialSettingsCommand,
    settings({ opacity: 1 }),
    'MATERIAL_SETTINGS_FIELD_FORBIDDEN',
    'Поле opacity не принадлежит общим настройкам материала.',
    { key: 'opacity' },
  ],
  [
    validateMaterialSettingsCommand,
    settings(JSON.parse('{"__proto__":1}')),
    'MATERIAL_SETTINGS_FIELD_FORBIDDEN',
    'Поле __proto__ не принадлежит общим настройкам материала.',
  ],

  [validateMidiCommand, [], 'MIDI_COMMAND_INVALID', 'Команда МИДИ должна быть объектом.'],
  [validateMidiCommand, { type: 'x', commandId: ' ' }, 'MIDI_COMMAND_FIELD_INVALID', 'commandId обязательно.'],
  [validateMidiCommand, flat('x'), 'MIDI_COMMAND_UNSUPPORTED', 'Неизвестная команда: x.'],
  [
    validateMidiCommand,
    midi('mapping.set', { ...mapping, action: ' ', control: 1 }),
    'MIDI_COMMAND_FIELD_INVALID',
    'action обязательно.',
  ],
  [validateMidiCommand, midi('mapping.set', { ...mapping, control: { ...mapping.control, type: 'bend' } }), ...CONTROL],
  [validateMidiCommand, midi('mapping.set', { ...mapping, control: { ...mapping.control, channel: '1' } }), ...CONTROL],
  [
    validateMidiCommand,
    midi('layout.configure', { ...pads, pageSize: 65 }),
    'MIDI_PAGE_SIZE_INVALID',
    'Размер страницы МИДИ должен быть от 1 до 64.',
  ],
  [
    validateMidiCommand,
    midi('pad-page.select', { ...pads, pageIndex: -1 }),
    'MIDI_PAGE_INDEX_INVALID',
    'Номер страницы МИДИ должен быть неотрицательным.',
  ],
])('%o refuses %j: %s', (validate, invalid, code, message, details) => {
  // Details are expected only where the row gives them. Spreading undefined adds no key, so the
  // other rows do not insist that details are absent.
  const refusal = { code, message, ...(details && { details }) }
  // objectContaining ignores further fields of the error, such as its name or details that the row
  // does not mention.
  expect(() => validate(invalid)).toThrow(expect.objectContaining(refusal))
})

// Audio commands check in an order of their own. The version comes before commandId, and commandId
// before createdAt. In a patch the switches come first, then unknown fields, then the volume: {
// gain: 1, loop: 'yes' } is refused for loop, but { volume: 101, gain: 1 } for gain. An import
// reports a wrong scope before the missing file, the reverse of image imports. Surfaces are
// case-sensitive, so 'Program' is refused.
test.each([
  [null, 'Неизвестная команда AUDIO-материала.'],
  [{ type: 'constructor' }, 'Неизвестная команда AUDIO-материала.'],
  [{ ...audio('seek'), version: 2, commandId: '' }, 'Неверная команда audio-material.seek.v1.'],
  [{ ...audio('seek'), commandId: '', createdAt: '' }, 'Не задано commandId.'],
  [versioned('material.audio.import.v1'), 'Не задан AUDIO-файл.'],
  [versioned('material.audio.import.v1', { catalogScope: 'x' }), SCOPE[1]],
  [versioned('material.audio.remove.v1', { materialId: 1 }), 'Не задан AUDIO-материал.'],
  [audio('playback', { surface: 'Program' }), 'Неверная AUDIO-поверхность.'],
  [audio('playback', { surface: 'program', action: 'next' }), 'Неверная AUDIO-команда транспорта.'],
  [audio('seek', { surface: 'program', position: Infinity }), 'Неверная AUDIO-позиция.'],
  [audio('clock', { surface: 'program', position: 0, ended: 1 }), 'Неверный признак завершения аудио.'],
  [audioSettings({}), 'Не заданы настройки аудиоматериала.'],
  [audioSettings({ gain: 1, loop: 'yes' }), 'Неверное значение переключателя аудиоматериала.'],
  [audioSettings({ volume: 101, gain: 1 }), 'Поле AUDIO не поддерживается: gain.'],
  [audioSettings({ volume: 101 }), 'Неверная громкость AUDIO.'],
  [audioSettings({ volume: 'loud' }), 'Неверная громкость AUDIO.'],
])('the audio command %j is refused: %s', (invalid, message) => {
  // A text given to toThrow only has to occur within the message, and the code of the error is not
  // tested here.
  expect(() => validateAudioMaterialCommand(invalid)).toThrow(message)
})

test('settings come out as they will be stored, the command itself stays as it is', () => {
  // The volume is given as the text '50' and has to come out as the number 50.
  const sound = audioSettings({ volume: '50', loop: true })
  expect(validateAudioMaterialCommand(sound)).toStrictEqual(audioSettings({ volume: 50, loop: true }))
  // Guards the input: converting the volume in place would pass the line above and fail here.
  expect(sound).toStrictEqual(audioSettings({ volume: '50', loop: true }))
  // directionId stands beside the payload, not in it. The result must keep it even though the
  // validator builds a new command.
  const clock = { ...audio('clock', { surface: 'program', position: 1, duration: 9, playing: true }), directionId: 'physical-1' }
  expect(validateAudioMaterialCommand(clock)).toStrictEqual(clock)
  const routes = { air: true, record: false, stream: true, monitor: true }
  // Values that are valid but not yet in stored form: a numeric text, a source id of 300
  // characters and routes without conference. An empty name is allowed, although an empty
  // background is refused.
  const look = settings({ scale: '250', name: '', audioInputSourceId: 'a'.repeat(300), audioRoutes: routes })
  // What becomes of them: '250' turns into 250, the id is cut to its first 256 characters, and
  // conference is added as true.
  const stored = { scale: 250, name: '', audioInputSourceId: 'a'.repeat(256), audioRoutes: { ...routes, conference: true } }
  const valid = validateMaterialSettingsCommand(look)
  // The command came without a correlationId, and the result must say so with null instead of
  // leaving the key out.
  expect(valid).toStrictEqual({ ...settings(stored), correlationId: null })
  // Freezing an object does not freeze what it holds, so the command, its payload and the patch
  // are tested separately.
  expect([valid, valid.payload, valid.payload.patch].every(Object.isFrozen)).toBe(true)
})

test('commands carry what they were given and nothing else', () => {
  // toStrictEqual tells a missing key from one that is undefined, so an omitted catalogScope must
  // not appear in the payload at all.
  expect(materialImportPayload({ location: '/a' })).toStrictEqual({ location: '/a' })
  // The stamp has no correlationId, yet the expected command has 'c', the same text as its
  // commandId. The image validator would refuse the command without one.
  expect(createImageCommand({ ...stamp, location: '/a' })).toStrictEqual(imageImport({ location: '/a' }))
  // No purpose is given, so that the default 'navigation' shows up in the result.
  const seek = createImageFolderSelectCommand({ ...stamp, ...m, index: 2, surface: 'preview' })
  expect(seek).toStrictEqual(select({ index: 2, surface: 'preview', purpose: 'navigation' }))
  // as const keeps 'preview' as a literal type; as a plain string it would not fit the surface
  // that the create function takes.
  const position = { surface: 'preview', position: 1 } as const
  // Unlike an image command, this one gains no correlationId when the stamp has none.
  expect(createAudioMaterialSeekCommand({ ...stamp, ...m, ...position })).toStrictEqual(audio('seek', position))
  expect(createCaptureAddCommand({ ...stamp, source: {} })).toStrictEqual(captureAdd({ source: {} }))
  const update = createMaterialSettingsUpdateCommand({ ...stamp, ...m, patch: { rotate: 90 } })
  // Material settings differ again: the missing correlationId comes out as null, just as it does
  // from their validator.
  expect(update).toStrictEqual({ ...settings({ rotate: 90 }), correlationId: null })
  // Whoever makes an import command hears of a wrong scope before anything else.
  expect(() => createImageFolderImportCommand({ ...stamp, location: '', catalogScope: 'x' as never })).toThrow(SCOPE[1])
})

/**
 * A valid mode with a fractional frame rate, so a check for whole numbers on fps would fail the
 * test. Width and height do have to be whole.
 */
const mode = { width: 1920, height: 1080, fps: 29.97 }

test('a capture runs in the mode that was set, or in its own', () => {
  // null stands for no chosen mode and is passed through, whereas undefined is refused below.
  expect(normalizeCaptureMode(null)).toBeNull()
  // The result holds just the three known fields; the additional one is dropped without an error.
  expect(normalizeCaptureMode({ ...mode, more: 1 })).toStrictEqual(mode)
  // One refusal serves for all bad modes, so the caller does not learn which field was wrong. A
  // width of 8193 is too large, and fps '30' is refused, not converted as the volume '50' is.
  const refusal = { code: 'CAPTURE_MODE_INVALID', message: 'Неверное разрешение или частота кадров захвата.' }
  for (const bad of [
    undefined,
    {},
    { ...mode, width: 8193 },
    { ...mode, height: 0.5 },
    { ...mode, fps: 0 },
    { ...mode, fps: '30' },
  ])
    expect(() => normalizeCaptureMode(bad)).toThrow(expect.objectContaining(refusal))
})

// The two answers are not opposites: a screen is no card and takes no mode either. Only a device
// that is not a card takes one. The label must contain the name as a word of its own, so
// 'MyDeckLinkish' does not count, while a captureId beginning with 'decklink:' is enough without a
// label. A missing source gives false twice.
test.each([
  [{ captureKind: 'device', deviceLabel: 'USB Camera' }, false, true],
  [{ captureKind: 'device', deviceLabel: 'Blackmagic-UltraStudio 4K' }, true, false],
  [{ captureKind: 'device', deviceLabel: 'MyDeckLinkish' }, false, true],
  [{ captureKind: 'device', captureId: 'decklink:1' }, true, false],
  [{ captureKind: 'screen' }, false, false],
  [undefined, false, false],
])('%j is a DeckLink card: %s, takes a mode: %s', (source, isDeckLink, takesMode) => {
  // Comparing both answers as one array shows the whole row in the failure message, not just the
  // first difference.
  expect([isDeckLinkCaptureSource(source), supportsManualCaptureMode(source)]).toEqual([isDeckLink, takesMode])
})
