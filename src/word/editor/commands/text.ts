/*
 * Defines the commands for letters, pages and paragraphs. Letter commands work out a patch from
 * the current selectionFormat and hand it to applyTextFormat; their isOn reads the same property,
 * so the button and the next action agree. Font sizes need more, because a selection may hold
 * several, and are then changed piece by piece. Headings may first have to add their style to the
 * document. Page commands read pageSection and change it through the editor, and the watermark
 * waits for a dialog in between.
 */
import type { IconName, TextIn } from '@/ui/base'
import { type DocxCommand, selectedFontSizes } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import type { TextPatch } from '../formatting/text-formatting'
import type { ListKind } from '../lists/lists'
import { headingFor } from '../styles/style-definition'
import {
  hasPanel,
  inText,
  isAtLetters,
  isAtText,
  isLoaded,
  takesText,
  takesWords,
  type WordCondition,
  wordCommands,
  type WordFacts,
} from './conditions'

/**
 * The change is a function so that the patch is made when the command runs, from the format at
 * that moment. There is no isOn here; the factories that spread this add their own.
 */
const letters = (text: WordFacts['text'], icon: IconName, change: (editor: DocxEditorController) => TextPatch) => ({
  text,
  icon,
  run: inText((editor) => editor.applyTextFormat(change(editor))),
})
type Toggle = 'bold' | 'italic' | 'strikethrough'
/**
 * The name must be a property of both the format and the patch. Where the format has no value, the
 * negation gives true, so the first run sets the property and the next one clears it.
 */
const toggled = (name: Toggle, text: TextIn<'font'>, icon: IconName): WordFacts => ({
  ...letters(`font.${text}`, icon, ({ selectionFormat }) => ({ [name]: !selectionFormat.value[name] })),
  isOn: ({ selectionFormat }) => !!selectionFormat.value[name],
})
/**
 * Both are cleared first, and the computed name comes last so that it wins. With superscript on,
 * running subscript gives superscript false and subscript true; running superscript instead leaves
 * both false.
 */
const raised = (name: 'superscript' | 'subscript'): WordFacts => ({
  ...letters(`font.${name}`, name, ({ selectionFormat }) => ({
    superscript: false,
    subscript: false,
    [name]: !selectionFormat.value[name],
  })),
  isOn: ({ selectionFormat }) => !!selectionFormat.value[name],
})
/**
 * Single and double share one property, so one replaces the other without a step through 'none'.
 * With a single underline, the double command sets 'double', and running it again sets 'none'.
 * Another kind of underline turns neither on and is replaced.
 */
const underlined = (kind: 'single' | 'double', text: TextIn<'font'>, icon: IconName): WordFacts => ({
  ...letters(`font.${text}`, icon, ({ selectionFormat }) => ({
    underline: selectionFormat.value.underline === kind ? 'none' : kind,
  })),
  isOn: ({ selectionFormat }) => selectionFormat.value.underline === kind,
})

/** To the next size of the list, from wherever the text is: where there are several, each piece from its own. */
function stepFontSize(editor: DocxEditorController, step: 1 | -1): void {
  // A defined size holds for the whole selection, so one patch will do. Undefined leads to the way
  // by pieces further down.
  const { fontSizePt } = editor.selectionFormat.value
  // The ids are turned into numbers to be compared. The list has to be in ascending order, because
  // the search takes the first larger or the last smaller entry: in 10, 11, 12, a size of 10.5
  // goes up to 11 and down to 10.
  const sizes = editor.fontSizeItems.map(({ id }) => Number(id))
  const after = (pt: number) => (step > 0 ? sizes.find((size) => size > pt) : sizes.findLast((size) => size < pt))
  if (fontSizePt !== undefined) {
    // Beyond either end of the list the search finds nothing, and the text keeps its size.
    const next = after(fontSizePt)
    if (next) editor.applyTextFormat({ fontSizePt: next })
    return
  }
  const { document, selection } = editor.snapshot.value
  // Without a selection, or with an object selected, there are no pieces of text to measure.
  if (!selection || selection.kind === 'object') return
  // With sizes 10, 12 and 14, pieces of 10 and 12 become 12 and 14, so the difference between them
  // stays. A piece already at the end of the list yields an empty array and drops out, while the
  // others still move.
  const changes = selectedFontSizes(document, selection).flatMap(({ range, pt }): DocxCommand[] => {
    const next = after(pt)
    return next ? [{ type: 'text.format', range, format: { fontSizePt: next } }] : []
  })
  // All pieces go into one call, followed by the selection as it was read at the start. If no
  // piece can move, nothing is applied at all.
  if (changes.length > 0) editor.applyChanges([...changes, { type: 'selection.set', selection }])
}

/**
 * For the paragraph commands; the letters have their own set with takesWords and isAtLetters.
 */
const shared = { can: [isLoaded, takesText, isAtText], isUnlisted: true } as const

/** How letters look. */
export const letterCommands = wordCommands(
  {
    'format.bold': { ...toggled('bold', 'bold', 'bold'), keys: ['Ctrl+B'] },
    'format.italic': { ...toggled('italic', 'italic', 'italic'), keys: ['Ctrl+I'] },
    'format.underline': { ...underlined('single', 'underline', 'underline'), keys: ['Ctrl+U'] },
    'format.doubleUnderline': underlined('double', 'doubleUnderline', 'double-underline'),
    'format.strike': toggled('strikethrough', 'strike', 'strikethrough'),
    'format.subscript': raised('subscript'),
    'format.superscript': raised('superscript'),
    'format.larger': {
      text: 'docx.shortcuts.larger',
      icon: 'font-size-increase',
      keys: ['Ctrl+]'],
      run: inText((editor) => stepFontSize(editor, 1)),
    },
    'format.smaller': {
      text: 'docx.shortcuts.smaller',
      icon: 'font-size-decrease',
      keys: ['Ctrl+['],
      run: inText((editor) => stepFontSize(editor, -1)),
    },
    'format.clear': {
      text: 'font.clearFormatting',
      icon: 'clear-formatting',
      can: [isLoaded, takesWords, isAtText],
      run: inText((editor) => editor.clearTextFormatting()),
    },
    'format.painter': {
      text: 'docx.home.formatPainter',
      icon: 'format-painter',
      // Lit while the painter is armed. Like clearing, it asks for isAtText where the options of
      // this table name isAtLetters.
      isOn: ({ isPainterArmed }) => isPainterArmed.value,
      can: [isLoaded, takesWords, isAtText],
      run: inText((editor) => editor.armFormatPainter()),
    },
  },
  { can: [isLoaded, takesWords, isAtLetters], isUnlisted: true },
)

const aligned = (to: string, text: TextIn<'paragraph'>, icon: IconName): WordFacts => ({
  text: `paragraph.${text}`,
  icon,
  run: inText((editor) => editor.selectParagraphAlignment(to)),
})
/** By points. */
const indented = (step: number): WordFacts => ({
  text: step > 0 ? 'paragraph.increaseIndent' : 'paragraph.decreaseIndent',
  icon: step > 0 ? 'indent-increase' : 'indent-decrease',
  run: inText((editor) => editor.adjustIndent(step)),
})
/**
 * Only a region marked as plain refuses lists. Without a region the negation gives true, and the
 * condition passes.
 */
const takesLists: WordCondition = ({ textRegion }) => !textRegion.value?.isPlain || 'docx.cannot.plainText'
const list = (kind: ListKind, icon: IconName): WordFacts => ({
  text: `docx.list.kind.${kind}`,
  icon,
  can: [...shared.can, takesLists],
  isOn: ({ activeListKind }) => activeListKind.value === kind,
  run: inText((editor) => editor.primaryListAction(kind)),
})
/**
 * The level decides the text, the keys and the style: 2 gives Ctrl+Alt+2 and the style named
 * heading 2.
 */
const heading = (level: 1 | 2 | 3): WordFacts => ({
  text: ({ tr }) => tr('docx.shortcuts.heading', { level }),
  keys: [`Ctrl+Alt+${level}`],
  run: inText((editor) => {
    const { styles } = editor.snapshot.value.document
    // Compared in lower case, so a style called Heading 2 is found and used with the look it has
    // in this document.
    const known = styles.find(({ name }) => name.toLowerCase() === `heading ${level}`)
    const style = known ?? headingFor(styles, level)
    // A style that was missing has to be in the document before the next line refers to it by its
    // id. A known one is not written again.
    if (!known) editor.applyChange({ type: 'style.set', style })
    editor.selectParagraphStyle(style.id)
  }),
})

/**
 * The prompt starts with the present watermark, or empty if there is none. The focus goes back to
 * the document whether the dialog was confirmed or cancelled.
 */
async function askWatermark(editor: DocxEditorController) {
  const { tr, pageSection } = editor
  const text = await editor.dialogs.prompt(tr('docx.layout.watermarkText'), {
    title: tr('docx.layout.watermark'),
    value: pageSection.value.watermark ?? '',
    confirmLabel: tr('docx.dialog.apply'),
  })
  // Null and undefined mean that there is no answer, and the watermark stays. An empty text is an
  // answer and is passed on, which a plain check for truth would prevent.
  if (text !== null && text !== undefined) editor.setWatermark(text)
  editor.focusDocument()
}
/**
 * Serves both isOn and the action. Only 'box' counts as a border here, so a page with another
 * preset shows as off, and running the command puts the box in its place.
 */
const hasBorder = ({ pageSection }: DocxEditorController) => pageSection.value.pageBorder?.preset === 'box'

/** How the pages of a section look. */
export const pageCommands = wordCommands(
  {
    'format.pageSetup': {
      text: 'docx.layout.pageSetup',
      icon: 'page-margins',
      keywords: 'landscape, portrait, orientation, margins, page size, columns',
      can: [isLoaded, takesText, hasPanel('format')],
      run: ({ openDock }) => openDock('format'),
    },
    'format.watermark': {
      text: 'docx.layout.watermark',
      icon: 'watermark',
      // An empty watermark counts as none.
      isOn: ({ pageSection }) => !!pageSection.value.watermark,
      run: askWatermark,
    },
    'format.pageBorder': {
      text: 'docx.layout.pageBorder',
      icon: 'page-border',
      isOn: hasBorder,
      run: inText((editor) =>
        editor.formatSection({
          pageBorder: { preset: hasBorder(editor) ? 'none' : 'box', color: '808080', sizePt: 1 },
        }),
      ),
    },
  },
  { can: [isLoaded, takesText], isUnlisted: true },
)

/** How paragraphs look. */
export const paragraphCommands = {
  ...wordCommands({
    'format.paragraph': {
      text: 'docx.paragraph.dialog',
      fullText: 'docx.commands.paragraph',
      keywords: 'indent, spacing, line spacing, tabs, list',
      icon: 'paragraph',
      can: shared.can,
      run: ({ openParagraphDialog }) => openParagraphDialog(),
    },
    'format.styles': {
      text: 'docx.commands.styles',
      keywords: 'styles pane, heading, heading 1',
      icon: 'font',
      can: [hasPanel('styles')],
      run: ({ openDock }) => openDock('styles'),
    },
  }),
  ...wordCommands(
    {
      'format.alignLeft': { ...aligned('left', 'alignLeft', 'align-left'), keys: ['Ctrl+L'] },
      'format.alignCenter': { ...aligned('center', 'alignCenter', 'align-center'), keys: ['Ctrl+E'] },
      'format.alignRight': { ...aligned('right', 'alignRight', 'align-right'), keys: ['Ctrl+R'] },
      'format.justify': { ...aligned('justify', 'justify', 'align-justify'), keys: ['Ctrl+J'] },
      'format.rightToLeft': {
        text: 'docx.paragraph.rightToLeft',
        icon: 'right-to-left',
        // This is a method and not a ref. The action asks it again when it runs and passes the
        // opposite.
        isOn: (editor) => editor.runsRightToLeft(),
        run: inText((editor) => editor.turnParagraphs(!editor.runsRightToLeft())),
      },
      'format.decreaseIndent': indented(-18),
      'format.increaseIndent': indented(18),
      'format.bullets': { ...list('bullet', 'bullet-list'), keys: ['Ctrl+Shift+L'] },
      'format.numbering': list('numbering', 'numbered-list'),
      'format.multilevel': {
        ...list('multilevel', 'multilevel-list'),
        keywords: 'heading numbers, number headings, outline numbers',
      },
      'format.heading1': heading(1),
      'format.heading2': heading(2),
      'format.heading3': heading(3),
    },
    shared,
  ),
}
