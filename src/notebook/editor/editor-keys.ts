/*
 * Turns one key press in an open notebook into at most one action. The order of the checks is the
 * rule: Escape first ends sampling or closes a panel, Enter places a pending photo, then sampling
 * and fields hold back the rest. Saving still works beside an open panel or in a readonly
 * notebook; edits and tool keys come last and need neither to be the case.
 */
import { turnVector } from '../canvas'
import type { Point } from '../model'
import { NOTE_TOOLS } from './note-tools'
import type { NotesEditor } from './notes-editor'

/**
 * Looked up with `event.key` as the browser spells it, not with the lowercased key. Down is
 * positive y, as on the page.
 */
const arrows: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}

/** What takes away the things that have handles. */
function removalOf({ notebook, selection, tapes, photos }: NotesEditor): (() => unknown) | undefined {
  // A selection goes before a tape that is being edited, and that before the photo behind the
  // page.
  if (notebook.selected.value.length) return selection.remove
  if (tapes.isEditing.value) return tapes.removeActive
  return photos.isAdjusting.value ? photos.removeBackground : undefined
}

/** Shortcuts of an open notebook. Fields keep their own keys. */
export function handleEditorKey(editor: NotesEditor, event: KeyboardEvent, save: () => void): void {
  const { notebook, selection, panel, photos, isSampling, canvas, texts, view } = editor
  const { selected } = notebook
  const key = event.key.toLowerCase()
  const isCommand = event.ctrlKey || event.metaKey
  const consume = () => {
    event.preventDefault()
    event.stopPropagation()
  }
  if (key === 'escape' && (isSampling.value || panel.value)) {
    consume()
    if (isSampling.value) isSampling.value = false
    else panel.value = ''
    return
  }
  // Its buttons have an Enter of their own.
  if (key === 'enter' && panel.value === 'photo' && !(event.target as Element).closest('.vorn-notes__panel')) {
    consume()
    panel.value = ''
    void photos.placePendingPhoto()
    return
  }
  if (isSampling.value || (event.target as Element).closest('input, textarea, select')) return
  if (isCommand && key === 's') {
    consume()
    // Comes before saving, so that `save` starts from what settling a text leaves.
    texts.settle()
    save()
    return
  }
  if (panel.value || !editor.canWrite.value) return
  // Without anything to remove this stays undefined, and Delete falls through to the tool keys,
  // where it matches none and keeps its default.
  const remove = key === 'delete' || key === 'backspace' ? removalOf(editor) : undefined
  if (isCommand && (key === 'z' || key === 'y')) {
    consume()
    notebook.step(event.shiftKey || key === 'y' ? 'redo' : 'undo')
  } else if (isCommand && key === 'a') {
    consume()
    editor.setTool('lasso')
    selection.selectAll()
  } else if (isCommand && key === 'd' && selected.value.length) {
    consume()
    selection.duplicate()
  } else if (remove) {
    consume()
    remove()
  } else if (key === 'escape') {
    texts.drop()
    selected.value = []
    canvas.value?.cancel()
  } else if (!isCommand && arrows[event.key] && selected.value.length) {
    event.preventDefault()
    // Arrows mean directions on the screen, so they are turned back into the page's. After one
    // quarter turn ArrowRight becomes (0, -1), which is up the page and right on the screen.
    const { x, y } = turnVector(arrows[event.key]!, -view.rotation.value)
    const way = event.shiftKey ? 10 : 1
    selection.move(x * way, y * way)
  } else if (!isCommand && !event.altKey) {
    const found = NOTE_TOOLS.find((item) => item.key === key)
    if (!found) return
    event.preventDefault()
    editor.setTool(found.id)
  }
}
