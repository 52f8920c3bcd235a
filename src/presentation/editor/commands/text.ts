/*
 * Builds the commands for the look of letters and paragraphs. They read the current state from the
 * editor's formats and write back through the same object, so buttons and shortcuts share one
 * source. In the styles written here, null takes a setting away. The less common letter formats
 * are built first, because they are both commands of their own and the content of the "more" menu.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { PresentationEditor } from '../editor-context'
import type { TextFormats } from '../text/text-formats'
import { deckCommands, type DeckFacts, isWritable } from './conditions'

/**
 * Leaves out the icon, which each command adds when it spreads this.
 */
const toggled = (name: Parameters<TextFormats['toggle']>[0], text: DeckFacts['text']): DeckFacts => ({
  text,
  // A format that is absent is undefined and so counts as off.
  isOn: ({ formats }) => formats.run.value[name] === true,
  run: ({ formats }) => formats.toggle(name),
})
/** In percent of the letters' height; negative is below the line. */
const raised = (name: 'superscript' | 'subscript', baseline: number): DeckFacts => {
  // The product is positive when both have the same sign, so text raised by another amount still
  // counts: 10 * 30 is above 0, while -25 * 30 is not. Text on the line gives 0 and is neither.
  const isOn = ({ formats }: PresentationEditor) => (formats.run.value.baseline ?? 0) * baseline > 0
  return {
    text: `pptx.font.${name}`,
    icon: name,
    isOn,
    // Choosing the one that is on takes the baseline away; choosing the other replaces it, so the
    // two can't be on together.
    run: (editor) => editor.formats.style({ baseline: isOn(editor) ? null : baseline }),
  }
}
const aligned = (align: string, text: TextIn<'paragraph'>, icon: IconName): DeckFacts => ({
  text: `paragraph.${text}`,
  icon,
  // The alignment goes to whole paragraphs, unlike the letter formats, which go through style().
  run: ({ formats }) => formats.styleParagraphs({ align }),
})

/**
 * Clearing covers just the fields in this list; a format that is missing here survives it.
 */
const FORMATS = [
  'bold',
  'italic',
  'underline',
  'strike',
  'baseline',
  'highlight',
  'capitalization',
  'characterSpacing',
  'fontSize',
  'fontFamily',
  'eastAsianFontFamily',
  'color',
  'shadow',
  'glow',
  'outline',
] as const
/** As the text looks by itself, in the size, font and colour that its frame gives. */
function clearFormat({ formats }: PresentationEditor) {
  // Fields that the frame gives a default are set to it, the rest to null. If the frame's defaults
  // hold just a fontSize of 24, that size is written and bold, colour and the others become null.
  // Without a frame, all of them become null.
  const usual = formats.box.value?.defaultRunStyle ?? {}
  formats.style(Object.fromEntries(FORMATS.map((field) => [field, usual[field] ?? null])))
}

const shared = {
  can: [isWritable, ({ formats }: PresentationEditor) => formats.isPossible.value || 'pptx.cannot.noText'],
  isUnlisted: true,
} as const

/**
 * Kept apart from the commands below so that the menu can list exactly these.
 */
const moreFormats = deckCommands(
  {
    'format.strike': { ...toggled('strike', 'pptx.font.strike'), icon: 'strikethrough' },
    'format.superscript': raised('superscript', 30),
    'format.subscript': raised('subscript', -25),
    'format.highlight': {
      text: 'pptx.font.highlight',
      icon: 'highlight-color',
      isOn: ({ formats }) => formats.run.value.highlight !== undefined,
      run: ({ formats }) => formats.style({ highlight: formats.run.value.highlight === undefined ? '#FFF200' : null }),
    },
    'format.capitals': {
      text: 'pptx.font.capitals',
      icon: 'change-case',
      // Other capitalizations count as off here, and running the command then replaces them with
      // 'all'.
      isOn: ({ formats }) => formats.run.value.capitalization === 'all',
      run: ({ formats }) =>
        formats.style({ capitalization: formats.run.value.capitalization === 'all' ? null : 'all' }),
    },
    'format.clear': { text: 'pptx.font.clear', icon: 'clear-formatting', run: clearFormat },
  },
  shared,
)

/** How letters look: those that are selected in a text, or all of the selected texts. */
export const textCommands = {
  ...moreFormats,
  ...deckCommands(
    {
      'format.bold': { ...toggled('bold', 'font.bold'), icon: 'bold', keys: ['Ctrl+B'] },
      'format.italic': { ...toggled('italic', 'font.italic'), icon: 'italic', keys: ['Ctrl+I'] },
      'format.underline': { ...toggled('underline', 'font.underline'), icon: 'underline', keys: ['Ctrl+U'] },
      'format.larger': {
        text: 'pptx.font.increase',
        icon: 'font-size-increase',
        keys: ['Ctrl+Shift+>', 'Ctrl+Shift+.'],
        // The argument is a direction, 1 for larger and -1 for smaller, not a size.
        run: ({ formats }) => formats.stepSize(1),
      },
      'format.smaller': {
        text: 'pptx.font.decrease',
        icon: 'font-size-decrease',
        keys: ['Ctrl+Shift+<', 'Ctrl+Shift+,'],
        run: ({ formats }) => formats.stepSize(-1),
      },
      'format.more': {
        text: 'pptx.font.more',
        icon: 'change-case',
        // Two groups: the formats that switch something, then clearing by itself. Taking clear out
        // by its key means that a format added above joins the first group without a change here.
        children() {
          const { 'format.clear': clear, ...others } = moreFormats
          return [Object.values(others), [clear]]
        },
      },
    },
    shared,
  ),
}

/**
 * These share the conditions of the letter commands, so they too need a writable deck and a place
 * where text can be formatted.
 */
export const paragraphCommands = deckCommands(
  {
    'format.alignLeft': { ...aligned('l', 'alignLeft', 'align-left'), keys: ['Ctrl+L'] },
    'format.alignCenter': { ...aligned('ctr', 'alignCenter', 'align-center'), keys: ['Ctrl+E'] },
    'format.alignRight': { ...aligned('r', 'alignRight', 'align-right'), keys: ['Ctrl+R'] },
    'format.justify': { ...aligned('just', 'justify', 'align-justify'), keys: ['Ctrl+J'] },
    'format.rightToLeft': {
      text: 'paragraph.rightToLeft',
      icon: 'right-to-left',
      // Direction has its own state and setter, apart from the alignment that the commands above
      // write.
      isOn: ({ formats }) => formats.isTurned.value,
      run: ({ formats }) => formats.turn(!formats.isTurned.value),
    },
  },
  shared,
)
