import { expect, test } from 'vitest'
import { projectFileReferences } from './project-file-references.ts'
import { testMaterial, testProject } from './test-project.ts'

test('materials come first, then the overlays, each with the name by which it is found again', () => {
  const project = testProject([testMaterial('a'), testMaterial('camera', 'capture', { source: { uri: 'capture:1' } })])
  const source = { uri: 'external-file:1' }
  project.workspace.overlays = [{ source: null }, { source }]
  project.workspace.streamScene.overlays = [
    { slot: 2, source },
    { id: 'o', slot: 3, source },
  ]
  const references = projectFileReferences(project)
  expect(references.map(({ key }) => key)).toEqual(['material:a', 'studio-overlay:1', 'stream-overlay:2', 'stream-overlay:o'])
  expect(references[0]?.entry).toBe(project.workspace.materials[0])
})
