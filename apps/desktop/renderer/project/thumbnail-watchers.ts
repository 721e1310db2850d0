import { stageAddress } from '#platform/page/media-address.ts'
import { readCatalogueMaterialThumbnail, subscribeMaterialThumbnail } from '../material/material-thumbnails.ts'
import { pageElement } from '../toolkit/page-element.ts'

const CARD = '[data-material-id]'

/** Tells whoever shows materials a second time where their pictures are, once per drawn frame however many have changed. */
export function createThumbnailWatchers(document: Document) {
  const pane = pageElement(document, '#materialsWorkspacePane')
  const watchers = new Map<string, Set<(address: string) => void>>()
  const changed = new Set<string>()
  let frame = 0

  function deliver(): void {
    frame = 0
    const ids = [...changed]
    changed.clear()
    for (const id of ids) {
      const address = stageAddress(readCatalogueMaterialThumbnail(document, id))
      for (const show of watchers.get(id) ?? []) show(address)
    }
  }

  function announce(id: string | undefined): void {
    if (id === undefined || !watchers.has(id)) return
    changed.add(id)
    frame ||= requestAnimationFrame(deliver)
  }

  function announceAround(node: Node): void {
    if (!(node instanceof HTMLElement)) return
    announce(node.closest<HTMLElement>(CARD)?.dataset['materialId'])
  }

  function announceWithin(node: Node): void {
    if (!(node instanceof HTMLElement)) return
    announce(node.dataset['materialId'])
    for (const inside of node.querySelectorAll<HTMLElement>(CARD)) announce(inside.dataset['materialId'])
  }

  const observer = new MutationObserver((records) => {
    for (const { target, addedNodes, removedNodes } of records) {
      announceAround(target)
      for (const node of [...addedNodes, ...removedNodes]) announceWithin(node)
    }
  })
  const unsubscribe = subscribeMaterialThumbnail(document, announce)

  function clear(): void {
    observer.disconnect()
    watchers.clear()
    changed.clear()
    cancelAnimationFrame(frame)
    frame = 0
  }

  return {
    watch(materialId: string, show: (address: string) => void): void {
      if (watchers.size === 0) {
        observer.observe(pane, { subtree: true, childList: true, attributes: true, attributeFilter: ['src', 'poster'] })
      }
      watchers.set(materialId, (watchers.get(materialId) ?? new Set()).add(show))
      announce(materialId)
    },
    clear,
    dispose(): void {
      unsubscribe()
      clear()
    },
  }
}

export type ThumbnailWatchers = ReturnType<typeof createThumbnailWatchers>
