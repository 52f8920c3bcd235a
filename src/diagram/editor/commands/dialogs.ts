/*
 * Asks people for names, descriptions and confirmations, and keeps for each editor which of its
 * dialogs is open. The prompts are awaited and then change the drawing themselves, whereas the
 * link command only sets the shared state. Both prompting functions check for read-only before
 * they ask, and a cancelled prompt leaves the drawing as it was.
 */
import type { TextIn } from '@/ui/base'
import { type Ref, ref } from 'vue'
import { openEditorDialog } from '@/ui/controls'
import type { DiagramEditor } from '../editor-context'
import { drawingCommands, isWritable, selects } from './conditions'
import { perEditor } from './per-editor'
import { pageName, renamePage } from './pages'
import { drawingText } from './texts'

/** "page-link" asks for a link with a page chosen already. */
export type DiagramDialog = 'page-order' | 'page-description' | 'link' | 'page-link'

/** The dialog that is open. */
export const openDialog: (editor: DiagramEditor) => Ref<DiagramDialog | undefined> = perEditor(() =>
  ref<DiagramDialog>(),
)

/** Asks for a text; nothing when people changed their mind. */
export async function askForText(
  { i18n }: DiagramEditor,
  label: string,
  options: { readonly title: string; readonly value: string },
): Promise<string | undefined> {
  const { locale } = i18n.value
  const confirmLabel = i18n.value.t('drawing.command.apply')
  // An empty answer comes through as an empty string, so callers have to compare with undefined
  // instead of testing for truth.
  return (await openEditorDialog('prompt', label, { locale, confirmLabel, ...options })) ?? undefined
}

export const confirmRemoval = ({ i18n }: DiagramEditor, question: string): Promise<boolean> =>
  openEditorDialog('confirm', question, {
    locale: i18n.value.locale,
    confirmLabel: i18n.value.t('drawing.command.delete'),
  })

export async function startRenamePage(editor: DiagramEditor, pageId: number): Promise<void> {
  const page = editor.pages.value.find(({ id }) => id === pageId)
  // A page id that is no longer in the drawing ends here without a prompt.
  if (!page || editor.isReadOnly.value) return
  const say = (key: TextIn<'drawing.page'>) => drawingText(editor, `page.${key}`)
  const name = await askForText(editor, say('nameLabel'), { title: say('rename'), value: pageName(editor, page) })
  if (name !== undefined) renamePage(editor, pageId, name)
}

/** For people who can't see the element. */
export async function describeElement(editor: DiagramEditor): Promise<void> {
  // With several elements selected, only the first is described. It and its page are taken before
  // the prompt opens, so the answer goes to them even if the selection changes meanwhile.
  const [element] = editor.selection.elements.value
  const pageId = editor.page.value?.id
  if (!element || pageId === undefined || editor.isReadOnly.value) return
  const say = (key: TextIn<'drawing.altText'>) => drawingText(editor, `altText.${key}`)
  const text = await askForText(editor, say('hint'), { title: say('title'), value: element.altText ?? '' })
  if (text === undefined) return
  // Blank text becomes undefined, which removes the description instead of storing an empty one.
  const changes = { altText: text.trim() || undefined }
  editor.run([{ type: 'element.update', pageId, elementId: element.id, changes }])
}

export const dialogCommands = drawingCommands(
  {
    'insert.link': {
      text: 'drawing.link.label',
      icon: 'link-action',
      keys: ['Ctrl+K'],
      // Nothing is awaited or changed in the drawing here; whatever shows the dialog has to watch
      // this state.
      run: (editor) => void (openDialog(editor).value = 'link'),
    },
    'edit.altText': { text: 'drawing.altText.title', icon: 'accessibility', run: describeElement },
  },
  { can: [isWritable, selects(1)], isUnlisted: true },
)
