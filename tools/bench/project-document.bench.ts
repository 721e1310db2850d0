import { MAX_PROJECT_BYTES, type ProjectDocument } from '#contracts/project/project-document.ts'
import { validateProjectDocument } from '#contracts/project/validate-project-document.ts'

const MATERIALS = 5000
const RUNS = 9

/** The largest project that a file may hold, with the many small values that real settings and positions have. */
function largestProject(): string {
  const ids = Array.from({ length: MATERIALS }, (_, index) => `material-${index}`)
  const materials = ids.map((id, index) => ({
    id,
    kind: ['image', 'video', 'audio', 'pdf', 'capture'][index % 5],
    name: `Материал ${index}`,
    source: { uri: `external-file:${id}`, lastKnownPath: `/shows/${id}.mp4` },
    settings: {} as Record<string, unknown>,
    positions: { preview: 1, program: 12.5 },
  }))
  const document = {
    format: 'lyr-studio-project',
    schemaVersion: 2,
    projectId: 'bench',
    revision: 1,
    createdAt: '2026-01-01T00:00:00.000Z',
    updatedAt: '2026-01-01T00:00:00.000Z',
    title: 'Большой проект',
    workspace: {
      materials,
      catalog: {
        activePageId: 'page-1',
        pages: Array.from({ length: 50 }, (_, page) => ({
          id: `page-${page + 1}`,
          name: `Страница ${page + 1}`,
          materialIds: ids.filter((_id, index) => index % 50 === page),
        })),
      },
      scene: { previewMaterialId: 'material-1', programMaterialId: null },
      overlays: [],
      streamScene: { materialIds: ids.slice(0, 500) },
    },
  }
  const routes = Array.from({ length: 8 }, (_, index) => ({ destination: `custom-${index}`, enabled: true, gainDb: -6.5 }))
  const bytesOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value))
  const copies = Math.floor((MAX_PROJECT_BYTES - bytesOf(document)) / MATERIALS / (bytesOf(routes) + '"routes00":,'.length))
  for (const { settings } of materials) for (let copy = 0; copy < copies; copy++) settings[`routes${copy}`] = routes
  document.title = document.title.padEnd(document.title.length + MAX_PROJECT_BYTES - bytesOf(document), '.')
  return JSON.stringify(document)
}

export const rows = async () => {
  const text = largestProject()
  const times = Array.from({ length: RUNS }, () => {
    const document = JSON.parse(text) as ProjectDocument
    const start = performance.now()
    validateProjectDocument(document)
    return performance.now() - start
  })
  const median = times.toSorted((a, b) => a - b)[Math.floor(RUNS / 2)]
  const megabytes = (Buffer.byteLength(text) / 2 ** 20).toFixed(1)
  return [{ name: `validate a project of ${megabytes} MiB, ${MATERIALS} materials`, value: median, unit: 'ms', goal: '< 150' }]
}
