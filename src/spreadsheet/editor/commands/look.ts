/*
 * Declares the commands that change how the selected cells look, from fonts and alignment to
 * number formats, merging and borders. Small builders make the families of similar commands, and
 * the table at the end binds them to names and keys. Commands read their state from the editor's
 * `formats` and hand each change back to it or open a panel, so no cell is touched here directly.
 * Where a number format depends on a locale, its code is worked out only when the command runs.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { WorkbookEditor } from '../editor-context'
import { allows, hasCells, opens, workbookCommands, type WorkbookFacts } from './conditions'
import {
  accountingCode,
  type BorderPreset,
  type MergeKind,
  moneyCode,
  NUMBER_PRESETS,
  numberPresetCode,
} from './format-commands'

/**
 * The flag is at once the text key, the property of the font and the argument of `toggle`, so
 * these names must stay the same. It is the icon's name too, except for 'strike', which gets no
 * icon.
 */
const letters = (flag: 'bold' | 'italic' | 'strike', keys: readonly string[]): WorkbookFacts => ({
  text: `xlsx.ribbon.${flag}`,
  ...(flag !== 'strike' && { icon: flag }),
  keys,
  // A font that does not mention the flag counts as off.
  isOn: ({ formats }) => formats.font.value[flag] === true,
  run: ({ formats }) => formats.toggle(flag),
})
const underline = (kind: 'single' | 'double', keys: readonly string[] = []): WorkbookFacts => ({
  text: kind === 'double' ? 'xlsx.ribbon.doubleUnderline' : 'xlsx.ribbon.underline',
  icon: kind === 'double' ? 'double-underline' : 'underline',
  keys,
  // A font holds `true` for a single underline and 'double' for a double one. With `true`,
  // 'single' compares true with true and is on, while 'double' compares true with 'double' and is
  // off. No underline becomes `false`, which matches neither, so the two commands are never on
  // together.
  isOn: ({ formats }) => (formats.font.value.underline ?? false) === (kind === 'double' ? 'double' : true),
  run: ({ formats }) => formats.setUnderline(kind),
})
/** What stands in the middle by another rule counts as centred. */
const across = (horizontal: 'left' | 'center' | 'right'): WorkbookFacts => ({
  text: `xlsx.ribbon.horizontal.${horizontal}`,
  icon: `align-${horizontal}`,
  isOn({ formats }) {
    const { horizontalAlignment: alignment } = formats.style.value
    // With 'centerContinuous' the comparison is made with 'center', so only the centre command is
    // on. Cells without an alignment match none of the three. The stored style itself is not
    // changed by this.
    return (alignment === 'fill' || alignment === 'centerContinuous' ? 'center' : alignment) === horizontal
  },
  run: ({ formats }) => formats.align(horizontal),
})
const upright = (vertical: 'top' | 'center' | 'bottom', icon: IconName): WorkbookFacts => ({
  text: `xlsx.ribbon.vertical.${vertical}`,
  icon,
  // Compared as stored: when the style names no vertical alignment, none of the three is on.
  isOn: ({ formats }) => formats.style.value.verticalAlignment === vertical,
  run: ({ formats }) => formats.alignVertically(vertical),
})
/**
 * Only 'center' also asks for `allows('formatCells')`; the other kinds name `hasCells` alone.
 * Icons are left to the table, since 'across' has none.
 */
const merging = (kind: MergeKind): WorkbookFacts => ({
  text: `xlsx.merge.${kind}`,
  can: kind === 'center' ? [hasCells, allows('formatCells')] : [hasCells],
  run: ({ formats }) => formats.merge(kind),
})
/**
 * The workbook's own locale goes first, and the language of the interface is only the fallback. A
 * workbook with a locale thus gets the same currency format whatever language the editor is shown
 * in.
 */
const localeOf = ({ workbook, i18n }: WorkbookEditor) =>
  workbook.snapshot.value.workbook.locale?.locale ?? i18n.value.locale
/**
 * A code can be a function of the locale, as `moneyCode` is, because the locale is not known when
 * the table is built. It is passed uncalled and resolved in `run`. The key is only the last part:
 * '4' becomes Ctrl+Shift+4.
 */
const numbers = (text: TextIn<'xlsx'>, code: string | ((locale: string) => string), key: string): WorkbookFacts => ({
  text: `xlsx.${text}`,
  keys: [`Ctrl+Shift+${key}`],
  run: (editor) => editor.formats.setNumberFormat(typeof code === 'string' ? code : code(localeOf(editor))),
})
const borders = (preset: BorderPreset, key: string): WorkbookFacts => ({
  text: `xlsx.borders.${preset}`,
  keys: [`Ctrl+Shift+${key}`],
  run: ({ formats }) => formats.setBorders(preset),
})
/**
 * The sign is the row's id and goes into the format code; the word beside it only completes the
 * text key, as in `xlsx.currency.euro`.
 */
const SIGNS = [
  ['$', 'dollar'],
  ['€', 'euro'],
  ['£', 'pound'],
  ['¥', 'yuan'],
] as const
/**
 * The order is that of the menu, not of size. Each number also ends a text key, such as
 * `xlsx.rotation.45`, so a new one needs a text.
 */
const ROTATIONS = [0, 45, 135, 255, 90, 180] as const

/** How the selected cells look. */
export const lookCommands = workbookCommands(
  {
    'format.painter': {
      text: 'xlsx.ribbon.formatPainter',
      icon: 'format-painter',
      isOn: ({ formats }) => formats.painter.value !== undefined,
      run: ({ formats }) => formats.togglePainter(),
    },
    'format.bold': letters('bold', ['Ctrl+B']),
    'format.italic': letters('italic', ['Ctrl+I']),
    'format.strike': letters('strike', ['Ctrl+5']),
    'format.underline': underline('single', ['Ctrl+U']),
    'format.doubleUnderline': underline('double'),
    'format.larger': {
      text: 'xlsx.ribbon.increaseFontSize',
      icon: 'font-size-increase',
      run: ({ formats }) => formats.stepFontSize(1),
    },
    'format.smaller': {
      text: 'xlsx.ribbon.decreaseFontSize',
      icon: 'font-size-decrease',
      run: ({ formats }) => formats.stepFontSize(-1),
    },
    'format.top': upright('top', 'text-align-top'),
    'format.middle': upright('center', 'text-align-middle'),
    'format.bottom': upright('bottom', 'text-align-bottom'),
    'format.left': across('left'),
    'format.center': across('center'),
    'format.right': across('right'),
    'format.wrap': {
      text: 'xlsx.ribbon.wrapText',
      icon: 'wrap-text',
      isOn: ({ formats }) => formats.style.value.wrapText === true,
      run: ({ formats }) => formats.toggleWrap(),
    },
    'format.rotation': {
      text: 'xlsx.ribbon.orientation',
      icon: 'text-orientation',
      children: ({ formats }) => [
        ROTATIONS.map((degrees) => ({
          id: `rotation:${degrees}`,
          text: `xlsx.rotation.${degrees}`,
          run: () => formats.setRotation(degrees),
        })),
      ],
    },
    'format.lessIndent': {
      text: 'xlsx.ribbon.decreaseIndent',
      icon: 'indent-decrease',
      run: ({ formats }) => formats.stepIndent(-1),
    },
    'format.moreIndent': {
      text: 'xlsx.ribbon.increaseIndent',
      icon: 'indent-increase',
      run: ({ formats }) => formats.stepIndent(1),
    },
    'format.mergeAndCenter': {
      ...merging('center'),
      icon: 'merge-cells',
      // Of the merge commands only this one shows a state, so it is added here and not in
      // `merging`.
      isOn: ({ formats }) => formats.isMerged.value,
    },
    'format.mergeAcross': merging('across'),
    'format.merge': { ...merging('merge'), icon: 'merge-cells' },
    'format.unmerge': { ...merging('unmerge'), icon: 'split-cells' },
    'format.general': numbers('numberFormat.general', 'General', '`'),
    'format.thousands': numbers('ribbon.commaStyle', '#,##0.00', '1'),
    'format.time': numbers('numberFormat.time', 'h:mm AM/PM', '2'),
    'format.date': numbers('numberFormat.shortDate', 'd-mmm-yy', '3'),
    'format.currency': numbers('numberFormat.currency', moneyCode, '4'),
    'format.percent': { ...numbers('ribbon.percentStyle', '0%', '5'), icon: 'number-percent' },
    'format.scientific': numbers('numberFormat.scientific', '0.00E+00', '6'),
    'format.moreDecimals': {
      text: 'xlsx.ribbon.increaseDecimal',
      icon: 'decimal-increase',
      run: ({ formats }) => formats.stepDecimals(1),
    },
    'format.fewerDecimals': {
      text: 'xlsx.ribbon.decreaseDecimal',
      icon: 'decimal-decrease',
      run: ({ formats }) => formats.stepDecimals(-1),
    },
    'format.numbers': {
      // Without a matching preset the label falls back to 'custom'. A text given as a function
      // must return finished words, hence the call of `t`.
      text: ({ formats, i18n }) => i18n.value.t(`xlsx.numberFormat.${formats.numberPreset.value ?? 'custom'}`),
      children: (editor) => [
        NUMBER_PRESETS.map((preset) => ({
          id: preset,
          text: `xlsx.numberFormat.${preset}`,
          // With a custom format the preset is undefined, so no row is on, in step with the label
          // above.
          isOn: () => editor.formats.numberPreset.value === preset,
          run: () => editor.formats.setNumberFormat(numberPresetCode(preset, localeOf(editor))),
        })),
        [{ id: 'more', text: 'xlsx.ui.moreNumberFormats', run: opens('numberFormat') }],
      ],
    },
    'format.accounting': {
      text: 'xlsx.numberFormat.accounting',
      icon: 'number-accounting',
      children: ({ formats }) => [
        SIGNS.map(([sign, name]) => ({
          id: sign,
          text: ({ i18n }) => `${sign} ${i18n.value.t(`xlsx.currency.${name}`)}`,
          run: () => formats.setNumberFormat(accountingCode(sign)),
        })),
      ],
    },
    'format.borders': {
      // The label names the border held in `lastBorder`, and `run` reads the same value, so the
      // button does what it says.
      text: ({ formats, i18n }) => i18n.value.t(`xlsx.borders.${formats.lastBorder.value}`),
      run: ({ formats }) => formats.setBorders(formats.lastBorder.value),
    },
    'format.outsideBorders': borders('outside', '7'),
    'format.noBorders': borders('none', '-'),
    'format.cells': { text: 'xlsx.cells.formatCells', icon: 'font', keys: ['Ctrl+1'], run: opens('numberFormat') },
    'format.richText': { text: 'xlsx.grid.richText', icon: 'text', can: [hasCells], run: opens('richText') },
  },
  { can: [hasCells, allows('formatCells')], isUnlisted: true },
)
