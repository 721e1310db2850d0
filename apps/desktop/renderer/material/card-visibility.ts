interface WatchedCard {
  readonly callback: (visible: boolean) => void
  /** Whether a live picture on the card takes the place of what is watched. */
  readonly usesScene: boolean
  connected: boolean
  intersecting: boolean
  visible: boolean
}

const SWITCHES = ['data-card-motion', 'data-card-motion-suspended', 'data-live-card-mounted']

const watchers = new WeakMap<Document, CardWatcher>()

/** Whether the page lets pictures on cards move. */
export function cardMotionEnabled(document: Document): boolean {
  return document.documentElement.dataset['cardMotion'] !== 'off'
}

type CardWatcher = ReturnType<typeof createCardWatcher>

function createCardWatcher(document: Document, onEmpty: () => void) {
  const cards = new Map<Element, WatchedCard>()

  const isSeen = (element: Element, card: WatchedCard): boolean =>
    card.intersecting &&
    element.isConnected &&
    !document.hidden &&
    cardMotionEnabled(document) &&
    !element.closest('[data-card-motion-suspended]') &&
    !(card.usesScene && element.hasAttribute('data-live-card-mounted'))

  function look(element: Element, card: WatchedCard): void {
    const visible = isSeen(element, card)
    if (visible === card.visible) return
    card.visible = visible
    card.callback(visible)
  }

  function lookAtAll(): void {
    for (const [element, card] of cards) look(element, card)
  }

  const intersections = new IntersectionObserver((entries) => {
    for (const { target, intersectionRatio } of entries) {
      const card = cards.get(target)
      if (!card) continue
      card.connected = target.isConnected
      card.intersecting = intersectionRatio > 0
      look(target, card)
    }
  })

  function forget(element: Element): void {
    const card = cards.get(element)
    if (!card) return
    cards.delete(element)
    intersections.unobserve(element)
    if (card.visible) card.callback(false)
  }

  /** A card that is registered before it is inserted stays; one that has left the page goes. */
  function forgetRemoved(removed: readonly Node[]): void {
    for (const [element, { connected }] of cards) {
      if (element.isConnected) continue
      if (connected || removed.some((node) => node.contains(element))) forget(element)
    }
    if (cards.size === 0) onEmpty()
  }

  const mutations = new MutationObserver((records) => {
    const removed = records.flatMap(({ removedNodes }) => [...removedNodes])
    if (removed.length > 0) forgetRemoved(removed)
    if (records.some(({ type }) => type === 'attributes')) lookAtAll()
  })
  mutations.observe(document.documentElement, { attributes: true, attributeFilter: SWITCHES.slice(0, 1) })
  mutations.observe(document.body, { subtree: true, childList: true, attributes: true, attributeFilter: SWITCHES.slice(1) })
  document.addEventListener('visibilitychange', lookAtAll)

  return {
    watch(element: Element, callback: (visible: boolean) => void, usesScene: boolean): () => void {
      forget(element)
      const card = { callback, usesScene, connected: false, intersecting: false, visible: false }
      cards.set(element, card)
      intersections.observe(element)
      return () => {
        if (cards.get(element) !== card) return
        forget(element)
        if (cards.size === 0) onEmpty()
      }
    },
    dispose(): void {
      intersections.disconnect()
      mutations.disconnect()
      document.removeEventListener('visibilitychange', lookAtAll)
      for (const element of cards.keys()) forget(element)
    },
  }
}

/** Tells whenever an element begins or ceases to be seen, so that pictures move only where somebody can see them. */
export function observeCardMotion(element: Element, callback: (visible: boolean) => void, usesScene = false): () => void {
  const document = element.ownerDocument
  if (!('IntersectionObserver' in globalThis)) return () => {}
  let watcher = watchers.get(document)
  if (!watcher) watchers.set(document, (watcher = createCardWatcher(document, () => disposeCardMotion(document))))
  return watcher.watch(element, callback, usesScene)
}

export function disposeCardMotion(document: Document): void {
  const watcher = watchers.get(document)
  watchers.delete(document)
  watcher?.dispose()
}
