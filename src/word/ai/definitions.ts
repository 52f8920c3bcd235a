/*
 * Builds the named schemas for what applications may pass in: places, ranges, rich text, tables,
 * pages, sections and formats. Small pieces are composed first and gathered in one record at the
 * end, where a schema can point to an entry by name, as shared('richText') does. The two formats
 * go through patch, which sets null beside each field's schema and keeps the description on the
 * outside.
 */
import type { AiSchemaDefinitions, AiSchemaRecord } from '@/core/ai'
import { effectColorDefinition, paragraphFormatFields, textFormatFields } from './formats'
import {
  address,
  borderPreset,
  cellAlignment,
  flag,
  listOf,
  MOST_POINTS,
  name,
  pageSize,
  paragraphFormat,
  position,
  record,
  semanticField,
  shading,
  shared,
  tableAlignment,
  text,
  textFormat,
  whole,
} from './schemas'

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

/**
 * Spread into both richText and the paragraph of a page, so a field added here appears in both.
 * Each place names its own required fields.
 */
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

/**
 * Zero is allowed, so a side may have no margin. A page that gives margins must give all four,
 * since the required list is taken from the keys of margins.
 */
const side = { type: 'number', minimum: 0, maximum: 2112 } as const
const margins = { top: side, right: side, bottom: side, left: side }

/**
 * Stands as an entry of its own and among the blocks of a page. A cell covered by a rowSpan from
 * above is left out: with two columns and rowSpan 2 on the first cell, the next row lists one
 * cell, which lands in the second column.
 */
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

/**
 * The keys are the names that shared refers to, so renaming one means changing its references too.
 * A section has to go by name because its within field holds a section again.
 */
export const definitions: AiSchemaDefinitions = {
  position: record(
    {
      blockId: name('Paragraph.'),
      offset: whole(
        'UTF-16 units before the place, as the text reads after the commands before this one. Deleted words no longer count, also where changes are tracked.',
      ),
    },
    ['blockId', 'offset'],
  ),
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
  effectColor: effectColorDefinition,
  textFormat: patch(textFormatFields),
  paragraphFormat: patch(paragraphFormatFields),
}
