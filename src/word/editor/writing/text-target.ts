import { computed } from 'vue'
import type { DocxCommand } from '@/word/model'
import type { DocxEditorController } from '../editor-context'

/**
 * The editor as commands for text and paragraphs see it: while a note or a text box is typed in, its content stands in the
 * place of the document.
 */
export function textTargetOf(editor: DocxEditorController): DocxEditorController {
  const snapshot = computed(() => editor.textRegion.value?.snapshot.value ?? editor.snapshot.value)
  const write = (commands: readonly DocxCommand[], ...rest: readonly unknown[]) => {
    const region = editor.textRegion.value
    if (!region) return editor.applyChanges(commands, ...(rest as []))
    const isLost = region.isPlain && commands.some(({ type }) => type === 'paragraph.list')
    if (!isLost) region.write(commands)
    return undefined
  }
  // Members that come later are found by then, too.
  return Object.create(editor, {
    snapshot: { value: snapshot },
    applyChanges: { value: write },
    applyChange: { value: (command: DocxCommand, ...rest: unknown[]) => write([command], ...rest) },
  }) as DocxEditorController
}
