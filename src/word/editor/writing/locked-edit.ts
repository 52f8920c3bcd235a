import type { WordDocument } from '@/word/model'

/** An edit that met a locked content control, with the place on screen to show a hint at. */
export interface LockedEdit {
  readonly contentControlId: string
  readonly tag?: string
  readonly title?: string
  readonly lock: 'contentLocked' | 'sdtContentLocked'
  /** Viewport pixels. */
  readonly anchorRect: {
    readonly left: number
    readonly top: number
    readonly right: number
    readonly bottom: number
    readonly width: number
    readonly height: number
  }
}

export interface LockedEditReporterOptions {
  readonly document: () => WordDocument
  readonly root: () => HTMLElement | undefined
  readonly emit: (edit: LockedEdit) => void
  /** Attempts that follow each other sooner stay silent. */
  readonly intervalMs?: number
  /** Milliseconds. */
  readonly now?: () => number
}

/** Tells of locked edits, once for a burst of attempts. */
export function createLockedEditReporter(options: LockedEditReporterOptions): { report(id: string): void } {
  const { intervalMs = 1000, now = Date.now } = options
  const attempts = new Map<string, number>()
  return {
    report(id) {
      const control = options.document().contentControls.find((candidate) => candidate.id === id)
      const lock = control?.lock
      if (!control || (lock !== 'contentLocked' && lock !== 'sdtContentLocked')) return
      const time = now()
      const before = attempts.get(id)
      attempts.set(id, time)
      if (before !== undefined && time - before < intervalMs) return
      const { left, top, right, bottom, width, height } = anchorOf(id, options.root())
      options.emit({
        contentControlId: id,
        ...(control.tag ? { tag: control.tag } : {}),
        ...(control.title ? { title: control.title } : {}),
        lock,
        anchorRect: { left, top, right, bottom, width, height },
      })
    },
  }
}

/** The caret, else the control, else the corner of the window. */
function anchorOf(id: string, root: HTMLElement | undefined): DOMRect {
  const selection = root?.ownerDocument.getSelection()
  if (root && selection?.focusNode && root.contains(selection.focusNode)) {
    const range = root.ownerDocument.createRange()
    range.setStart(selection.focusNode, selection.focusOffset)
    range.collapse(true)
    const box = range.getClientRects()[0] ?? range.getBoundingClientRect()
    if (box.height > 0) return box
  }
  const element = root?.querySelector(`[data-content-control-id="${CSS.escape(id)}"]`)
  return element?.getBoundingClientRect() ?? new DOMRect()
}
