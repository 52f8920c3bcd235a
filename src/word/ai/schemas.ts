import type { AiSchema, AiSchemaDefinitions, AiSchemaRecord } from '@/core/ai'
import { HIGHLIGHTS } from '@/word/model'

export const text = (description: string, facts: AiSchemaRecord = {}): AiSchemaRecord => ({
  type: 'string',
  description,
  ...facts,
})
export const name = (description: string) => text(description, { minLength: 1 })
export const flag = (description: string): AiSchemaRecord => ({ type: 'boolean', description })
export const number = (description: string, minimum?: number, maximum?: number): AiSchemaRecord => ({
  type: 'number',
  description,
  ...(minimum !== undefined && { minimum }),
  ...(maximum !== undefined && { maximum }),
})
export const whole = (description: string, minimum = 0, maximum?: number): AiSchemaRecord => ({
  ...number(description, minimum, maximum),
  type: 'integer',
})
export const oneOf = (description: string, ...values: readonly string[]): AiSchemaRecord => ({
  enum: values,
  description,
})
export const listOf = (items: AiSchema, description: string, minItems = 1): AiSchemaRecord => ({
  type: 'array',
  items,
  minItems,
  description,
})
export const names = (description: string) => listOf({ type: 'string', minLength: 1 }, description)
export const record = (
  properties: Readonly<Record<string, AiSchema>>,
  required: readonly string[] = [],
  description?: string,
): AiSchemaRecord => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
  ...(description !== undefined && { description }),
})
export const shared = (definition: string, description: string): AiSchemaRecord => ({
  $ref: `#/$defs/${definition}`,
  description,
})

/** Where something stands or goes. */
export const position = (description = 'Place in the text.') => shared('position', description)
export const range = (description = 'Text from anchor to focus.') => shared('range', description)
export const textFormat = shared('textFormat', 'Letters: only what is named changes; null removes the direct value.')
export const paragraphFormat = shared(
  'paragraphFormat',
  'Paragraph: only what is named changes; null removes the direct value.',
)

/** What comments and notes say: one of these. */
export const content = {
  text: text('What it says.'),
  body: shared('richText', 'The same with formats and links, in the place of text.'),
}

/** One section, by its heading. */
export const section = (description: string) => shared('section', description)

/** Places to which a link may lead. Others could run code. */
export const address = text('Address, such as "https://example.com".', {
  pattern: '^(?:(?:https?|mailto|tel|sms|ftp|file):\\S+|[^\\s:]+)$',
})

/** What `checkScanDraft` looks at: it names the field that is wrong, as schemas would only once for all. */
export const scanDraft: AiSchemaRecord = {
  type: 'object',
  description:
    '{ version: 1, source: { documentId, page, widthPx, heightPx }, regions: [{ key, role, box: { x, y, width, height }, confidence, text, image, approved, correctsKey, crossedOut }] } in pixels of the page; confidence from 0 to 1; roles with text: printedText, value; with image { kind: "image", assetId }: signature, signingDate, chart, stamp; with neither: noise.',
}

/** Such as "en-GB". */
export const languageTag = text('Language tag, such as "en-GB".', {
  pattern: '^[A-Za-z]{2,8}(?:-[A-Za-z0-9]{1,8})*$',
})

/** Every field may also be null, which takes the direct value away. */
const patch = (properties: Readonly<Record<string, AiSchemaRecord>>): AiSchemaRecord =>
  record(
    Object.fromEntries(
      Object.entries(properties).map(([field, { description, ...schema }]) => [
        field,
        { anyOf: [schema, { type: 'null' }], ...(description !== undefined && { description }) },
      ]),
    ),
  )

const color = (description: string) => text(description, { pattern: '^[0-9a-fA-F]{6}$' })
/** Files can't hold more than 22 inches. */
const MOST_POINTS = 1584
const points = (description: string, minimum = -MOST_POINTS) =>
  number(`${description}, in points.`, minimum, MOST_POINTS)

const paragraphFields = {
  runs: listOf(
    record(
      {
        text: text('Text.'),
        format: textFormat,
        hyperlink: record({ url: address }, ['url'], 'Makes the text a link.'),
      },
      ['text'],
    ),
    'Stretches of text.',
    0,
  ),
  format: paragraphFormat,
  styleId: name('Paragraph style.'),
}

export const pageSize = record(
  {
    width: number('Pixels, 96 to the inch.', 96, 2112),
    height: number('Pixels.', 96, 2112),
    orientation: oneOf('Orientation.', 'portrait', 'landscape'),
  },
  ['width', 'height'],
  'Size of the pages.',
)
const side = { type: 'number', minimum: 0, maximum: 2112 } as const
const margins = { top: side, right: side, bottom: side, left: side }

export const shading = text('Background as six hexadecimal digits.', { pattern: '^(?:[0-9a-fA-F]{6}|auto|none)$' })
export const cellAlignment = oneOf('Place of the text.', 'top', 'center', 'bottom')
export const tableAlignment = oneOf('Place on the page.', 'left', 'center', 'right')
export const borderPreset = oneOf('Border.', 'all', 'outside', 'inside', 'none')
export const semanticField = name('Name of the value that it shows: form.applyValues fills it by that.')

const tableModel = record(
  {
    type: { const: 'table' },
    clientKey: name('A key of your own, by which form.applyValues finds the table.'),
    styleId: name('Table style.'),
    alignment: tableAlignment,
    borderPreset,
    columnWidthsPt: listOf({ type: 'number', minimum: 1, maximum: MOST_POINTS }, 'Widths of all columns in points.'),
    rows: listOf(
      record(
        {
          isHeader: flag('Repeated at the top of each page.'),
          cells: listOf(
            record({
              text: text('What it says.'),
              body: shared('richText', 'The same with formats and links, in the place of text.'),
              columnSpan: whole('Columns that it covers.', 1, 63),
              rowSpan: whole('Rows that it covers; those below have no cell there.', 1, 1000),
              shading,
              verticalAlign: cellAlignment,
              semanticField,
            }),
            'Cells from the left.',
          ),
        },
        ['cells'],
      ),
      'Rows.',
    ),
  },
  ['type', 'rows'],
)

export const definitions: AiSchemaDefinitions = {
  position: record({ blockId: name('Paragraph.'), offset: whole('UTF-16 units before the place.') }, [
    'blockId',
    'offset',
  ]),
  range: record({ anchor: position(), focus: position() }, ['anchor', 'focus']),
  richText: listOf(record(paragraphFields, ['runs']), 'Paragraphs.'),
  table: tableModel,
  page: record(
    {
      blocks: listOf(
        {
          anyOf: [
            record(
              { type: { const: 'paragraph' }, ...paragraphFields, condition: name('A condition that it depends on.') },
              ['type', 'runs'],
            ),
            tableModel,
          ],
        },
        'Paragraphs and tables.',
      ),
      section: record(
        { pageSize, pageMargins: record(margins, Object.keys(margins), 'Margins in pixels.') },
        [],
        'The pages; like those before them without it.',
      ),
    },
    ['blocks'],
  ),
  section: record(
    {
      blockId: name("The heading's paragraph."),
      key: name('The key that a bookmark gives the section.'),
      heading: name('The exact text of the heading.'),
      within: shared('section', 'The section around it, where several headings say the same.'),
    },
    [],
    'Exactly one of blockId, key and heading.',
  ),
  textFormat: patch({
    fontFamily: name('Font.'),
    fontSizePt: number('Size in points.', 1, 1638),
    bold: flag('Bold.'),
    italic: flag('Italic.'),
    underline: oneOf('Line below.', 'none', 'single', 'double', 'thick', 'dotted', 'dash', 'wave', 'words'),
    strikethrough: flag('Line through.'),
    doubleStrikethrough: flag('Two lines through.'),
    allCaps: flag('Capital letters.'),
    smallCaps: flag('Small capitals.'),
    hidden: flag('Hidden text.'),
    superscript: flag('Raised and small.'),
    subscript: flag('Lowered and small.'),
    color: color('Six hexadecimal digits.'),
    highlight: text('Marker colour, such as "yellow" or "lightGray", or six hexadecimal digits.', {
      pattern: `^(?:[0-9a-fA-F]{6}|none|${Object.keys(HIGHLIGHTS).join('|')})$`,
    }),
    shading: color('Background of the letters.'),
    characterSpacingPt: points('Space between letters'),
    language: languageTag,
    characterStyleId: text('Character style.'),
  }),
  paragraphFormat: patch({
    styleId: name('Paragraph style; context.get lists them.'),
    alignment: oneOf('Alignment.', 'left', 'center', 'right', 'justify', 'distribute'),
    leftIndentPt: points('Indent on the left'),
    rightIndentPt: points('Indent on the right'),
    firstLineIndentPt: points('Indent of the first line, negative for a hanging one'),
    spaceBeforePt: points('Space before', 0),
    spaceAfterPt: points('Space after', 0),
    lineSpacing: number('Multiple of single spacing.', 0.06, 132),
    lineHeightRule: record(
      { rule: oneOf('Kind.', 'exact', 'atLeast'), pt: number('Points.', 0.1, MOST_POINTS) },
      ['rule', 'pt'],
      'A fixed or least height of lines, in place of lineSpacing.',
    ),
    tabStops: listOf(
      record(
        {
          positionPt: points('Place from the left'),
          alignment: oneOf('Kind.', 'left', 'center', 'right', 'decimal', 'bar', 'clear'),
          leader: oneOf('What fills the gap.', 'none', 'dot', 'hyphen', 'underscore', 'heavy', 'middleDot'),
        },
        ['positionPt', 'alignment'],
      ),
      'Tab stops.',
      0,
    ),
    contextualSpacing: flag('No space between paragraphs of the same style.'),
    keepWithNext: flag('Stays on the page of the next paragraph.'),
    keepLinesTogether: flag('Never breaks across pages.'),
    pageBreakBefore: flag('Begins a page.'),
    widowControl: flag('Keeps single lines from standing alone.'),
    outlineLevel: whole('Level in the outline, from 0.', 0, 8),
    listType: oneOf(
      'Makes list entries, which join the list right above; null takes them out.',
      'bullet',
      'decimal',
      'multilevel',
    ),
    listLevel: whole('Level in the list, from 0.', 0, 8),
    rightToLeft: flag('Text runs from right to left.'),
    shading: color('Background.'),
    borderPreset: oneOf('Border.', 'none', 'box', 'bottom', 'top-bottom', 'between'),
  }),
}
