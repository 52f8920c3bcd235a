/*
 * Lists the write commands offered to connected applications as data: a type, a description, a
 * group and schemas for the arguments. Each entry goes through the write helper, which derives a
 * short title and hands the rest to aiWriteCommand. Nothing is carried out here; the entries only
 * say what a caller may send. Fields that several commands share stand as constants ahead of the
 * list, so a change to one of them reaches each command that uses it.
 */
import { type AiCommand, type AiSchema, aiWriteCommand } from '@/core/ai'
import type { DocxCommandType } from '@/word/model'
import {
  flag,
  listOf,
  name,
  names,
  number,
  oneOf,
  paragraphFormat,
  position,
  range,
  record,
  text,
  textFormat,
  whole,
} from './schemas'

/**
 * The keys are the argument names that a caller sends, so renaming one changes the command's
 * interface and not just this code. Whether an argument may be left out is not part of its schema:
 * it depends on which of the two field sets of write it is put in. Rules between fields are told
 * in descriptions: paragraph.insert has both after and before as optional, and a drawing's record
 * requires neither chart nor smartArt.
 */
type Fields = Readonly<Record<string, AiSchema>>

/**
 * The two field sets are told apart by position alone. A command with nothing but optional fields
 * needs an empty record in the required place, as paragraph.insert, toc.insert and revision.accept
 * have; without it, its fields would become required. Commands such as history.undo leave out both
 * and take no arguments. The group is free text and need not match the beginning of the type:
 * document.blocks.move and style.set are in "paragraphs", contentControl.update is in "layout" and
 * history.undo is in "review". A misspelt group would therefore pass the compiler, while a
 * misspelt type would not.
 */
const write = (
  group: string,
  type: DocxCommandType | 'paragraph.setText',
  description: string,
  required: Fields = {},
  optional: Fields = {},
): AiCommand => {
  // The title ends at the first full stop, colon, semicolon or opening bracket, wherever it
  // stands. "Insert plain text; line breaks begin paragraphs." gives "Insert plain text", while
  // the comma in "Format paragraphs, or give them a style." does not cut, so the title runs to the
  // full stop. The wording of a description thus decides the title too: its first words must make
  // sense alone, and a description that began with one of these marks would leave the title empty.
  const [title] = description.split(/[.:;(]/)
  // split returns at least one piece for any string, even an empty one, so title is there and the
  // assertion holds. The description is passed on whole, with the part that became the title.
  return aiWriteCommand(type, { title: title!.trim(), description, group, required, optional })
}

/**
 * For commands on a table that exists already; table.insert goes without it, having no table to
 * name yet. Some entries pass this very object and others spread it into a larger one, so it must
 * not be altered after it is made. Rows and cells are named by ids beside it, but columns by
 * numbers from 0. Those numbers shift when a column is inserted or deleted: after column 1 is
 * deleted, the former column 2 is column 1.
 */
const table = { tableId: name('Table.') }
/**
 * Entries use this by shorthand, so the constant's name is also the argument's name, and renaming
 * it would rename the argument in table.insert, table.fill and table.row.insert. The outer list
 * holds rows and the inner ones their cells: [["a", "b"], ["c", "d"]] is two rows of two texts.
 * table.fill requires it, while the other two can do without. The values of a chart's series and
 * of contentControl.data.set have schemas of their own and are not affected by a change here.
 */
const values = listOf(listOf({ type: 'string' }, 'Cells.'), 'Texts by row and column.')
/**
 * Belongs among the optional fields, where moving, copying, lines, contents and sections have it,
 * because the description gives leaving it out a meaning of its own. Put among the required ones,
 * it would contradict that description. table.insert and paragraph.insert don't use it, as they
 * can also go before a block and have their own names for the place.
 */
const afterBlock = { afterBlockId: name('Block after which it goes; the end of the document without it.') }
/**
 * Spread into the fields of footnotes, endnotes, comments and headers or footers, where the text
 * is required. caption.insert spreads it among its optional fields, so a caption may consist of
 * its label and number. A field called text written after the spread in the same literal would
 * silently replace this one.
 */
const noteText = { text: text('What it says.') }
/**
 * In JSON Schema, a schema without a type accepts any value, so only the description tells a
 * caller what fits. It serves the items of a diagram, which may be plain texts or records with
 * children. The schema therefore does not catch an item of the wrong shape.
 */
const any = (description: string): AiSchema => ({ description })
/**
 * Shared by picture.insert, where the format may be left out, and picture.format, where it is
 * required. The empty list means that no field within it is required, so a caller can send a width
 * alone; an empty record fits the schema too. The formats of tables, cells and sections follow the
 * same rule, while style.set asks for the whole style and requires its id and name. Sizes are in
 * pixels here, but the widths of table columns and the margins of sections are in points, so
 * numbers can't be carried from one to the other.
 */
const pictureFormat = record(
  {
    altText: text('What the picture shows, for people who can’t see it.'),
    widthPx: number('Width in pixels.', 1),
    heightPx: number('Height in pixels.', 1),
    rotation: number('Degrees clockwise.'),
    wrap: oneOf(
      'How text goes around it.',
      'inline',
      'square',
      'tight',
      'through',
      'topBottom',
      'behindText',
      'inFrontText',
    ),
    alignment: oneOf('Side of the text.', 'left', 'center', 'right'),
  },
  [],
  'Look of the picture; only what is named changes.',
)

/** The changes that connected applications can make to a Word document. The commands of one call are one step. */
export const wordWriteCommands: readonly AiCommand[] = [
  write('text', 'paragraph.setText', 'Replace the whole text of a paragraph: its format and style stay.', {
    blockId: name('Paragraph.'),
    text: text('New text.'),
  }),
  write('text', 'text.insert', 'Insert plain text; line breaks begin paragraphs.', {
    at: position(),
    text: text('Text.', { minLength: 1 }),
  }),
  write('text', 'text.insertRich', 'Insert paragraphs with formats and links.', {
    at: position(),
    paragraphs: listOf(
      record(
        {
          runs: listOf(
            record(
              {
                text: text('Text.'),
                format: textFormat,
                hyperlink: record({ url: name('Address.') }, ['url'], 'Makes the text a link.'),
              },
              ['text'],
            ),
            'Stretches of text.',
            0,
          ),
          format: paragraphFormat,
          styleId: name('Paragraph style.'),
        },
        ['runs'],
      ),
      'Paragraphs; the first joins the one that is there.',
    ),
  }),
  write(
    'text',
    'text.delete',
    'Delete text.',
    { range: range() },
    { allowParagraphMerge: flag('Lets paragraphs join where the range crosses their ends.') },
  ),
  write('text', 'text.format', 'Format letters.', { range: range(), format: textFormat }),
  write('text', 'text.clearFormatting', 'Remove direct formats of letters.', { range: range() }),
  write('text', 'text.transformCase', 'Change capital and small letters.', {
    range: range(),
    transform: oneOf('Kind of change.', 'upper', 'lower', 'title', 'toggle'),
  }),
  write(
    'text',
    'text.replaceAll',
    'Replace every match in the document.',
    { query: name('Text to find.'), replacement: text('Text to put there.') },
    {
      options: record(
        {
          matchCase: flag('Tells capital letters apart.'),
          wholeWord: flag('Only whole words.'),
          useRegExp: flag('The query is a regular expression.'),
        },
        [],
        'How to search.',
      ),
    },
  ),
  write('text', 'break.insert', 'Insert a break.', {
    at: position(),
    breakType: oneOf('Kind.', 'page', 'column', 'line'),
  }),
  write(
    'paragraphs',
    'paragraph.insert',
    'Insert a paragraph before or after a block.',
    {},
    {
      after: name('Block after which it goes.'),
      before: name('Block before which it goes.'),
      text: text('Its text.'),
    },
  ),
  write('paragraphs', 'paragraph.split', 'Split a paragraph.', { at: position() }),
  write('paragraphs', 'paragraph.merge', 'Join two neighbouring paragraphs.', {
    firstBlockId: name('First paragraph, whose format stays.'),
    secondBlockId: name('Second paragraph.'),
  }),
  write('paragraphs', 'paragraph.delete', 'Delete paragraphs.', { blockIds: names('Paragraphs.') }),
  write('paragraphs', 'paragraph.format', 'Format paragraphs, or give them a style.', {
    blockIds: names('Paragraphs.'),
    format: paragraphFormat,
  }),
  write(
    'paragraphs',
    'paragraph.list',
    'Make or change a list.',
    {
      blockIds: names('Paragraphs.'),
      action: oneOf('What happens.', 'apply', 'promote', 'demote', 'continue', 'restart', 'startNew'),
    },
    { level: whole('Level from 0.', 0, 8), startAt: whole('First number.'), listId: name('List to join.') },
  ),
  write('paragraphs', 'document.blocks.move', 'Move blocks.', { blockIds: names('Blocks in a row.') }, afterBlock),
  write('paragraphs', 'document.blocks.copy', 'Copy blocks.', { blockIds: names('Blocks in a row.') }, afterBlock),
  write('paragraphs', 'horizontalLine.insert', 'Insert a line across the page.', {}, afterBlock),
  write('paragraphs', 'style.set', 'Create or change a style.', {
    style: record(
      {
        id: name('Style.'),
        name: name('Name shown to people.'),
        type: oneOf('Kind.', 'paragraph', 'character'),
        basedOn: name('Style that it adds to.'),
        nextStyleId: name('Style of the paragraph after it.'),
        textFormat,
        paragraphFormat,
      },
      ['id', 'name'],
      'The whole style.',
    ),
  }),
  write('paragraphs', 'style.delete', 'Delete a style.', { styleId: name('Style.') }),
  write(
    'tables',
    'table.insert',
    'Insert a table.',
    { rows: whole('Rows.', 1, 1000), columns: whole('Columns.', 1, 63) },
    { at: position('Paragraph after which it goes.'), before: name('Block before which it goes.'), values },
  ),
  write('tables', 'table.delete', 'Delete a table.', table),
  write(
    'tables',
    'table.fill',
    'Fill a table with texts.',
    { ...table, values },
    {
      mode: oneOf('Whether rows are replaced or added.', 'replace', 'append'),
      headerRows: whole('Rows at the top that stay.'),
    },
  ),
  write('tables', 'table.row.insert', 'Insert rows.', table, {
    afterRowId: name('Row above.'),
    beforeRowId: name('Row below.'),
    count: whole('How many.', 1, 1000),
    values,
  }),
  write('tables', 'table.row.delete', 'Delete rows.', { ...table, rowIds: names('Rows.') }),
  write('tables', 'table.column.insert', 'Insert columns.', table, {
    afterColumn: whole('Column on the left, from 0; -1 for the beginning.', -1),
    count: whole('How many.', 1, 63),
  }),
  write('tables', 'table.column.delete', 'Delete columns.', {
    ...table,
    columnIndexes: listOf({ type: 'integer', minimum: 0 }, 'Columns from 0.'),
  }),
  write('tables', 'table.column.resize', 'Change the width of a column.', {
    ...table,
    columnIndex: whole('Column from 0.'),
    widthPt: number('Width in points.', 1),
  }),
  write('tables', 'table.cells.merge', 'Merge cells.', { ...table, cellIds: names('Cells that form a rectangle.') }),
  write(
    'tables',
    'table.cell.split',
    'Split a cell.',
    { ...table, cellId: name('Cell.') },
    { columns: whole('Parts.', 2, 63) },
  ),
  write('tables', 'table.format', 'Format a table.', {
    ...table,
    format: record(
      {
        styleId: name('Table style.'),
        alignment: oneOf('Place on the page.', 'left', 'center', 'right'),
        autoFit: oneOf('How columns find their widths.', 'content', 'window', 'fixed'),
        borderPreset: oneOf('Border.', 'all', 'outside', 'inside', 'none'),
        shading: text('Background as six hexadecimal digits.'),
        repeatHeaderRow: flag('Repeats the first row on each page.'),
      },
      [],
      'Only what is named changes.',
    ),
  }),
  write('tables', 'table.cell.format', 'Format cells.', {
    ...table,
    cellIds: names('Cells.'),
    format: record(
      {
        shading: text('Background as six hexadecimal digits.'),
        verticalAlign: oneOf('Place of the text.', 'top', 'center', 'bottom'),
      },
      [],
      'Only what is named changes.',
    ),
  }),
  write(
    'objects',
    'picture.insert',
    'Insert a picture that was registered.',
    { at: position(), assetId: name('Registered picture.') },
    { format: pictureFormat },
  ),
  write('objects', 'picture.format', 'Format a picture.', { pictureId: name('Picture.'), format: pictureFormat }),
  write('objects', 'picture.delete', 'Delete a picture.', { pictureId: name('Picture.') }),
  write(
    'objects',
    'math.insert',
    'Insert an equation.',
    {
      at: position(),
      input: record(
        { kind: { const: 'linear' }, syntax: oneOf('Notation.', 'unicodemath', 'latex'), text: name('Equation.') },
        ['kind', 'text'],
        'The equation as text.',
      ),
    },
    { display: flag('Stands on a line of its own.') },
  ),
  write('objects', 'math.delete', 'Delete an equation.', { mathId: name('Equation.') }),
  write('objects', 'drawing.delete', 'Delete a drawing.', { drawingId: name('Drawing.') }),
  write('objects', 'drawing.insert', 'Insert a chart or a diagram.', {
    at: position(),
    drawing: record(
      {
        name: name('Name.'),
        altText: text('What it shows.'),
        widthPx: number('Width in pixels.', 1),
        heightPx: number('Height in pixels.', 1),
        chart: record(
          {
            kind: oneOf('Kind.', 'column', 'bar', 'line', 'area', 'pie', 'doughnut', 'scatter', 'radar'),
            title: text('Title.'),
            series: listOf(
              record(
                {
                  name: text('Name.'),
                  categories: listOf({ type: ['string', 'number'] }, 'Categories.'),
                  values: listOf({ type: ['number', 'null'] }, 'Values.'),
                },
                ['values'],
              ),
              'Series.',
            ),
          },
          ['kind', 'series'],
          'A chart.',
        ),
        smartArt: record(
          {
            layout: name('Layout, such as "process1".'),
            items: listOf(any('Text, or a record with text and children.'), 'Entries.'),
          },
          ['layout', 'items'],
          'A diagram.',
        ),
      },
      [],
      'Either a chart or a diagram.',
    ),
  }),
  write('references', 'link.add', 'Make text a link.', { range: range(), url: name('Address.') }),
  write(
    'references',
    'link.edit',
    'Change a link.',
    { linkId: name('Link.') },
    { url: name('Address.'), tooltip: text('Text under the pointer.') },
  ),
  write('references', 'link.remove', 'Make a link plain text.', { linkId: name('Link.') }),
  write('references', 'bookmark.add', 'Name a place.', { range: range(), name: name('Bookmark.') }),
  write('references', 'bookmark.delete', 'Delete a bookmark.', { name: name('Bookmark.') }),
  write(
    'references',
    'caption.insert',
    'Number a table or picture.',
    { target: name('Table, or paragraph of the picture.'), label: name('Such as "Table".') },
    { ...noteText, position: oneOf('Place.', 'above', 'below') },
  ),
  write(
    'references',
    'reference.insert',
    'Refer to another place of the document.',
    {
      at: position(),
      targetType: oneOf('Kind of target.', 'bookmark', 'heading', 'numberedItem', 'caption', 'footnote', 'endnote'),
      targetId: name('Target; context.get lists them under references.'),
      insertAs: oneOf(
        'What is shown.',
        'text',
        'pageNumber',
        'aboveBelow',
        'paragraphNumber',
        'noteNumber',
        'entireCaption',
        'labelAndNumber',
        'captionText',
      ),
    },
    { hyperlink: flag('Leads there.') },
  ),
  write('references', 'reference.updateAll', 'Bring all references up to date.'),
  write(
    'references',
    'toc.insert',
    'Insert a table of contents.',
    {},
    { ...afterBlock, title: text('Title.'), maxLevel: whole('Deepest level of headings.', 1, 9) },
  ),
  write('references', 'toc.update', 'Bring a table of contents up to date.', {
    listId: name('Table of contents.'),
    mode: oneOf('What is renewed.', 'entire', 'pageNumbers'),
  }),
  write('references', 'footnote.add', 'Add a footnote.', { at: position(), ...noteText }),
  write('references', 'footnote.edit', 'Change a footnote.', { footnoteId: name('Footnote.'), ...noteText }),
  write('references', 'footnote.delete', 'Delete a footnote.', { footnoteId: name('Footnote.') }),
  write('references', 'endnote.add', 'Add an endnote.', { at: position(), ...noteText }),
  write('references', 'endnote.edit', 'Change an endnote.', { endnoteId: name('Endnote.'), ...noteText }),
  write('references', 'endnote.delete', 'Delete an endnote.', { endnoteId: name('Endnote.') }),
  write(
    'layout',
    'section.insert',
    'Begin a section.',
    {},
    { ...afterBlock, sectionType: oneOf('Where it begins.', 'nextPage', 'continuous', 'evenPage', 'oddPage') },
  ),
  write('layout', 'section.format', 'Set up the pages of a section.', {
    sectionId: name('Section.'),
    format: record(
      {
        marginTop: number('Points.', 0),
        marginRight: number('Points.', 0),
        marginBottom: number('Points.', 0),
        marginLeft: number('Points.', 0),
        columnCount: whole('Columns.', 1, 12),
        columnGap: number('Points between columns.', 0),
      },
      [],
      'Only what is named changes.',
    ),
  }),
  write(
    'layout',
    'headerFooter.set',
    'Write a header or footer.',
    { sectionId: name('Section.'), kind: oneOf('Which.', 'header', 'footer'), ...noteText },
    { variant: oneOf('Pages.', 'default', 'first', 'even'), includePageNumber: flag('Adds the page number.') },
  ),
  write('layout', 'headerFooter.text.replace', 'Replace text in a header or footer that text.find has found.', {
    part: name('Part that the match names.'),
    start: whole('Beginning.'),
    end: whole('End.'),
    expectedText: text('Text that is there now.'),
    replacement: text('New text.'),
  }),
  write('layout', 'document.title.set', 'Set the title of the document.', { title: text('Title.') }),
  write(
    'layout',
    'contentControl.update',
    'Change a content control.',
    { id: name('Content control.') },
    { title: text('Title.'), tag: text('Tag.') },
  ),
  write('layout', 'contentControl.data.set', 'Fill a content control.', {
    id: name('Content control.'),
    values: listOf(record({ kind: { const: 'text' }, text: text('Text.') }, ['kind', 'text']), 'Its content.'),
  }),
  write('layout', 'checkBox.update', 'Tick or clear a check box.', {
    target: record(
      {
        kind: oneOf('Kind.', 'contentControl', 'formField'),
        id: name('Content control.'),
        fieldId: name('Form field.'),
      },
      ['kind'],
      'Check box.',
    ),
    checked: flag('Ticked.'),
  }),
  write('review', 'comment.add', 'Comment on text.', { range: range(), ...noteText }),
  write('review', 'comment.reply', 'Answer a comment.', { commentId: name('Comment.'), ...noteText }),
  write('review', 'comment.edit', 'Change a comment.', { commentId: name('Comment.'), ...noteText }),
  write('review', 'comment.resolve', 'Resolve or reopen a comment.', {
    commentId: name('Comment.'),
    resolved: flag('Resolved.'),
  }),
  write('review', 'comment.delete', 'Delete a comment with its answers.', { commentId: name('Comment.') }),
  write('review', 'tracking.set', 'Switch the tracking of changes on or off.', { enabled: flag('Tracked.') }),
  write('review', 'revision.accept', 'Accept tracked changes, or all.', {}, { revisionIds: names('Changes.') }),
  write('review', 'revision.reject', 'Reject tracked changes, or all.', {}, { revisionIds: names('Changes.') }),
  write('review', 'history.undo', 'Take the last step back.'),
  write('review', 'history.redo', 'Do again what was taken back.'),
]
