/*
 * Pins down how a raw list of processes becomes the operator's list: what is dropped, which name
 * is shown, in what order, and how processes of one program merge. The fixture is an ordinary
 * program in its own bundle, and the cases override the fields that a rule looks at.
 */
import { expect, test } from 'vitest'
import { presentAudioApplications, type ListedApplication } from './audio-applications.ts'

const app = (name: string, more: Partial<ListedApplication> = {}): ListedApplication => ({
  pid: 1,
  name,
  bundleId: `org.example.${name}`,
  executable: `/Applications/${name}.app/Contents/MacOS/${name}`,
  ...more,
})
const namesOf = (...list: readonly ListedApplication[]) => presentAudioApplications(list).map(({ name }) => name)

test('the system, the studio itself and programs without a name are left out', () => {
  expect(
    namesOf(
      app('Zoom'),
      app('Студия', { ownProcess: true }),
      app('ЛИР Darave 2 — видео'),
      app('coreaudiod'),
      app('Notifications', { bundleId: 'com.apple.notificationcenterui' }),
      app('Dock', { executable: '/System/Library/CoreServices/Dock.app/Contents/MacOS/Dock' }),
      app('sox', { executable: '/usr/bin/sox' }),
      app('Процесс 12'),
      app('org.example.tool'),
      app('', { bundleId: '', executable: '' }),
    ),
  ).toEqual(['Zoom'])
})

// Russian collation puts Cyrillic names before Latin ones. `Inner` lies in a bundle within
// `Outer.app`, so the outer name is shown.
test('programs carry the names the operator knows, in his order', () => {
  expect(
    namesOf(
      app('Яблоко'),
      app('Музыка', { bundleId: 'com.apple.Music.helper.gpu' }),
      app('Chat Helper (Renderer)'),
      app('Inner', { executable: '/Applications/Outer.app/Contents/Frameworks/Inner.app/Contents/MacOS/Inner' }),
      app('web content', { ownerBundleId: 'com.apple.Safari', executable: '/System/Library/WebContent' }),
    ),
  ).toEqual(['Музыка', 'Яблоко', 'Chat', 'Outer', 'Safari'])
})

test('the processes of one program make one row, led by the one that can be captured', () => {
  const executable = '/Applications/Browser.app/Contents/MacOS/Browser'
  // Both executables lie in one `.app` and so form one group. The helper has a start time and
  // ranks 10100 against 100, which makes pid 2 the winner.
  const main = app('Browser', { pid: 1, executable })
  const helper = app('Browser Helper', { pid: 2, executable: `${executable} Helper`, startedAt: '5' })
  expect(presentAudioApplications([main, helper])).toMatchObject([{ pid: 2, name: 'Browser' }])
})
