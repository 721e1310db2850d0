import { loadComponent } from '../load-component.ts'

export interface ClickerPress {
  /** As the receiver itself calls the button. */
  readonly usagePage: number
  readonly usage: number
  /** 0 when it was let go. */
  readonly value: number
}

/** One input device whose buttons reach nobody else. */
export interface ClickerNode {
  /** What came since the last time. Throws when the device is gone. */
  read(): readonly ClickerPress[]
  close(): void
}

export interface ClickerComponent {
  /** Throws without the right to read the device, and when another program holds it. */
  readonly ClickerNode: new (path: string) => ClickerNode
}

/** Throws when the component is not there. */
export const loadClicker = () => loadComponent<ClickerComponent>('lyr_clicker')
