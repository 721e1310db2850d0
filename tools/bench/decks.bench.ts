import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeTestDeck } from '#adapters/presentation/test-deck.ts'
import { startStudio, type Studio } from '../../tests/studio.ts'
import { command, medianTurn, putOnPreview } from './page-turns.ts'

const SLIDES = 60
const PHOTOS = 12

/** Slides as speakers bring them: photographs and text. */
async function writeDeck(folder: string): Promise<string> {
  const source = ['-f', 'lavfi', '-i', 'mandelbrot=s=1920x1080:rate=1', '-vf', 'noise=alls=8', '-frames:v', String(PHOTOS)]
  execFileSync('ffmpeg', ['-loglevel', 'error', ...source, '-q:v', '3', join(folder, 'photo-%d.jpg')])
  const names = Array.from({ length: PHOTOS }, (_, index) => `photo-${index + 1}.jpg`)
  const path = join(folder, 'deck.pptx')
  await writeTestDeck(path, {
    slides: Array.from({ length: SLIDES }, (_, index) => ({
      text: `Слайд ${index + 1}: рост на ${index} %`,
      picture: `../media/${names[index % PHOTOS]}`,
    })),
    entries: Object.fromEntries(names.map((name) => [`ppt/media/${name}`, readFileSync(join(folder, name))])),
  })
  return path
}

async function addTime(studio: Studio, location: string) {
  const start = performance.now()
  const importing = command('material.pptx.import.v1', { location })
  const materialId = await putOnPreview(studio, 'presentationCommands', importing)
  return { materialId, seconds: (performance.now() - start) / 1000 }
}

/** How soon a simple deck can be used, and its slides turned. */
export const rows = async () => {
  const studio = await startStudio()
  try {
    const deck = await writeDeck(studio.folder)
    const { materialId, seconds: first } = await addTime(studio, deck)
    const turn = (slides: readonly number[]) =>
      medianTurn(
        studio,
        'presentationCommands',
        slides.map((slide) => command('pptx.slide.change.v1', { materialId, slide, surface: 'preview' })),
      )
    const drawn = await turn([4, 7, 10, 13, 16, 19, 22])
    const kept = await turn([5, 8, 11, 14, 17, 20, 23])
    const { seconds: second } = await addTime(studio, deck)
    return [
      { name: `a deck of ${SLIDES} slides until it stands on Preview`, value: first, unit: 's', goal: '< 10' },
      { name: 'the same deck for the second time', value: second, unit: 's', goal: '< 1' },
      { name: 'a slide of a deck until it stands on Preview', value: drawn, unit: 'ms', goal: '< 150' },
      { name: 'a slide that was drawn before', value: kept, unit: 'ms', goal: '< 50' },
    ]
  } finally {
    await studio.dispose()
  }
}
