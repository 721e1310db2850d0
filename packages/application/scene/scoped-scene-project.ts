import { assertDirection, MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import type { ProjectDocument, StoredScene } from '#contracts/project/project-document.ts'
import type { SceneProject } from './scene-project.ts'

/** The scene that a project holds for an additional direction. */
export function storedDirectionScene({ workspace }: ProjectDocument, directionId: DirectionId): StoredScene {
  return ownEntry(workspace.directionScenes, directionId) ?? { previewMaterialId: null, programMaterialId: null }
}

/** Shows a direction's coordinator the open project with that direction's scene in the place of the main one. */
export function createScopedSceneProject(project: SceneProject, directionId: DirectionId): SceneProject {
  if (assertDirection(directionId) === MAIN_DIRECTION_ID) return project

  return Object.freeze({
    sessionToken: () => project.sessionToken(),
    snapshot() {
      const document = project.snapshot()
      if (document) document.workspace.scene = storedDirectionScene(document, directionId)
      return document
    },
    updateActive: (mutator: (document: ProjectDocument) => ProjectDocument | void) =>
      project.updateActive((document) => {
        const { workspace } = document
        const mainScene = workspace.scene
        workspace.scene = { ...storedDirectionScene(document, directionId) }
        try {
          const replacement = mutator(document)
          if (replacement && replacement !== document) throw new Error('SCOPED_SCENE_REPLACEMENT_FORBIDDEN')
          workspace.directionScenes = { ...workspace.directionScenes, [directionId]: workspace.scene }
        } finally {
          workspace.scene = mainScene
        }
      }),
  })
}
