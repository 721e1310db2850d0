import type { SamplerBank, SamplerSet } from '#contracts/sampler/sampler-set.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { element, setControlTitle } from '../toolkit/element.ts'
import { bindListDrag } from '../toolkit/list-drag.ts'
import { bindMenuDismissal } from '../toolkit/menu-dismissal.ts'
import { renameInPlace } from '../toolkit/rename-in-place.ts'

export interface BankMenuOptions {
  readonly document: Document
  readonly opener: HTMLElement
  readonly select: (bankId: string) => void
  readonly rename: (bankId: string, name: string) => void
  readonly reorder: (bankIds: readonly string[]) => void
  readonly add: () => void
  readonly signal: AbortSignal
}

export function createBankMenu({ document, opener, select, rename, reorder, add, signal }: BankMenuOptions) {
  const menu = element(document, 'div', { class: 'sampler-banks', role: 'menu', 'aria-label': 'Банки', hidden: true })
  let banks: readonly SamplerBank[] = []
  let activeBankId = ''
  let isRenaming = false

  function show(isOpen: boolean): void {
    menu.hidden = !isOpen
    opener.ariaExpanded = String(isOpen)
  }

  function row({ id, name }: SamplerBank): HTMLElement {
    const text = element(document, 'span', { class: 'one-line', translate: isStudioMadeName(name) ? null : 'no' }, name)
    const choose = element(document, 'button', { type: 'button', role: 'menuitem', class: 'sampler-bank-name' }, text)
    choose.addEventListener('click', () => {
      if (isRenaming) return
      show(false)
      select(id)
    })
    const edit = element(document, 'button', { type: 'button', class: 'icon-button' }, '✎')
    setControlTitle(edit, 'Переименовать банк')
    const created = element(
      document,
      'div',
      { class: `row sampler-bank${id === activeBankId ? ' active' : ''}`, 'data-bank-id': id, draggable: 'true' },
      element(document, 'span', { class: 'drag-handle', 'aria-hidden': 'true' }, '⋮⋮'),
      choose,
      edit,
    )
    edit.addEventListener('click', () => {
      isRenaming = true
      created.draggable = false
      renameInPlace(text, {
        name,
        attributes: { 'aria-label': 'Название банка' },
        onCommit: (written) => written !== name && rename(id, written),
        onEnd() {
          isRenaming = false
          draw()
        },
      })
    })
    return created
  }

  function draw(): void {
    if (isRenaming) return
    const another = element(document, 'button', { type: 'button', role: 'menuitem' }, '＋ Новый банк')
    another.addEventListener('click', add)
    menu.replaceChildren(...banks.map(row), another)
  }

  opener.addEventListener('click', () => show(menu.hidden !== false), { signal })
  bindMenuDismissal({ menu, opener, close: () => show(false), signal })
  bindListDrag({
    list: menu,
    rowOf(target) {
      const found = target.closest<HTMLElement>('[data-bank-id]')
      return found ? { type: 'text/sampler-bank', id: found.dataset['bankId'] ?? '', element: found } : undefined
    },
    canDrag: () => !isRenaming,
    takes: () => 'before',
    onDrop({ id }, target) {
      const others = banks.map((bank) => bank.id).filter((bankId) => bankId !== id)
      reorder(others.toSpliced(others.indexOf(target.id), 0, id))
    },
    signal,
  })

  return {
    menu,
    draw(set: SamplerSet): void {
      if (set.banks === banks && set.activeBankId === activeBankId) return
      ;({ banks, activeBankId } = set)
      draw()
    },
  }
}
