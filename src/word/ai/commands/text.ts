/*
 * Describes the commands by which an AI caller writes text, shapes paragraphs, lists and styles,
 * and fills templates. The fragments above the array are schemas for one or several commands;
 * `textCommands` hands them to `write`, which returns a command with its schema and type. No
 * document is changed here: the descriptions carry what a caller has to know to pick between
 * similar commands, such as replacing a whole paragraph or a few words in it. Commands that work
 * inside text share the `position` and `range` helpers, while those for whole blocks take block
 * ids.
 */
import type { AiSchemaRecord } from '@/core/ai'
import type { NumberingLevel } from '@/word/model'
import {
  content,
  fieldsOf,
  flag,
  hexColor,
  listOf,
  name,
  names,
  number,
  oneOf,
  paragraphFormat,
  points,
  position,
  range,
  record,
  section,
  shared,
  text,
  textFormat,
  whole,
} from '../schemas'
import { afterBlock, newId, write } from './row'

/**
 * Starts from the shared `content` fields and adds two. Because the spread comes first, a `marker`
 * or `externalId` in `content` would give way to those written here. The annotation widens the
 * keys to `string`, so the compiler no longer tells one field name from another for those who
 * import this. By its description, `marker` guards against doubles: a call sent twice with the
 * marker "intro-check" leaves one comment. `externalId` promises nothing of the kind and is a name
 * for another system to use.
 */
export const commentFields: Readonly<Record<string, AiSchemaRecord>> = {
  ...content,
  marker: text('A word of the caller’s own: a comment with the same marker is not written twice.'),
  externalId: name('By which another system knows it.'),
}

/**
 * Lets a paragraph and a remark on it arrive in one command: `paragraph.setText` and
 * `paragraph.insert` both offer it as an optional argument, and the comment goes on the paragraph
 * that the command writes. The list of required keys is empty, so this record does not itself
 * insist on any of the `commentFields`; a field that must be present has to be named in that list.
 * A change to `commentFields` shows in both commands.
 */
const comment = record(commentFields, [], 'A comment on the paragraph.')
/**
 * Matters when text with a typed number lands in a paragraph that a list already numbers. With "1.
 * Scope" as the text, the flag leaves the typed "1. " in place beside the number that the list
 * shows. `paragraph.setText` and `text.insertRich` offer it. `text.insert` and `paragraph.insert`
 * do not, and `write` would demand a reason in `without` if their document commands had such a
 * field.
 */
const keepLeadingNumber = flag('Keeps a typed number such as "1. " where the paragraph shows one by itself.')
/**
 * Used by `text.replaceAll`, where the whole object is optional and so is each flag in it.
 * `useRegExp` changes how the query is read: "a.c" is then a pattern that also finds "abc", so a
 * query with dots or brackets that is meant literally has to go without the flag. Where to search
 * is not said here but in `scope`, whose `range` is required as soon as `scope` is given; without
 * `scope` the replacement covers the body.
 */
const findOptions = record(
  {
    matchCase: flag('Tells capital letters apart.'),
    wholeWord: flag('Only whole words.'),
    useRegExp: flag('The query is a regular expression.'),
  },
  [],
  'How to search.',
)

/**
 * Two ways of counting meet here. `level` runs from 0 to 8, nine levels, while `restartAfter` and
 * the signs in `levelText` count levels from 1. So "%1.%2" belongs to `level` 1 and reads "3.2"
 * when the first level stands at 3 and the second at 2; `restartAfter` 1 makes it begin anew after
 * each entry of the first level, and 0 lets it run on. Indents work together: `leftIndentPt` 36
 * with `hangingIndentPt` 18 puts the text at 36 points and the number at 18.
 */
const levelFields = fieldsOf<NumberingLevel>()(
  {
    level: whole('Level from 0.', 0, 8),
    start: whole('First number.', 0, 32_767),
    format: oneOf(
      'How it counts.',
      'bullet',
      'decimal',
      'decimalZero',
      'lowerLetter',
      'upperLetter',
      'lowerRoman',
      'upperRoman',
    ),
    levelText: text(
      'The sign of a bullet, or what stands around numbers: "%1.%2" shows those of the first two levels.',
    ),
    suffix: oneOf('What stands between number and text.', 'tab', 'space', 'nothing'),
    alignment: oneOf('Side of the number.', 'left', 'center', 'right'),
    leftIndentPt: points('Indent of the text', 0),
    hangingIndentPt: points('How far the number stands before the text', 0),
    tabStopPt: points('Where the text begins after a tab', 0),
    markerFontFamily: name('Font of the number or sign.'),
    markerFontSizePt: number('Its size in points.', 1, 1638),
    markerColor: hexColor('Its colour.'),
    style: name('Paragraph style that takes this level by itself.'),
    restartAfter: whole('Level, counted from 1, after which it begins anew; never with 0.', 0, 8),
  },
  { bulletPictureId: 'Pictures come with documents.' },
)

/**
 * Grouped as text, paragraphs and templates by the first argument of `write`. An empty object
 * keeps a place in the argument order: `paragraph.insert` requires nothing, and `style.roles.bind`
 * needs one before its options. The template commands build on each other: `template.profile.set`
 * defines a profile with keyed places, then `template.fill` and `template.stripInstructions` name
 * that profile and those keys. All four of that group set `batchable` to false; the other commands
 * leave it unset, and `write` then passes no value on. Moving, copying and `horizontalLine.insert`
 * share `afterBlock`, which is optional and means the end of the document when absent.
 */
export const textCommands = [
  write(
    'text',
    'paragraph.setText',
    'Replace the whole text of a paragraph: its style stays, and the format that its letters share. With tracking on, all between the first and the last difference is marked as deleted and written anew: for single words use text.replaceAll, or text.delete and text.insert.',
    { blockId: name('Paragraph.'), text: text('New text.') },
    {
      format: textFormat,
      formatPolicy: oneOf(
        'Which old letters lend their format; what they all share without it.',
        'preserveCommonFormatting',
        'inheritFirstRun',
        'explicit',
      ),
      comment,
      keepLeadingNumber,
    },
  ),
  write(
    'text',
    'text.insert',
    'Insert plain text; line breaks begin paragraphs. While somebody writes in other paragraphs, text.insert, text.delete and text.format within a paragraph still succeed at the revision that you have read, unless changes are tracked.',
    {
      at: position(),
      text: text('Text.', { minLength: 1 }),
    },
    {},
    {
      without: {
        commentId: 'For typing; commented text is replaced by comment.replaceAnchoredContent.',
        linkId: 'For typing; the words of links are replaced by text.replaceAll.',
      },
    },
  ),
  write(
    'text',
    'text.insertRich',
    'Insert paragraphs with formats and links.',
    {
      at: position(),
      paragraphs: shared('richText', 'Paragraphs; the first joins the one that is there.'),
    },
    { keepLeadingNumber },
  ),
  write(
    'text',
    'text.delete',
    'Delete text. Paragraphs stay apart, and those that are covered whole go.',
    { range: range() },
    { allowParagraphMerge: flag('Joins the first and the last paragraph instead.') },
    { without: { carriedNodeIds: 'For cutting and dragging.' } },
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
    'Replace every match in the body; effects.count tells beforehand how many there are. Where somebody writes without a pause, text.delete and text.insert get through instead.',
    { query: name('Text to find.'), replacement: text('Text to put there.') },
    { options: findOptions, scope: record({ range: range() }, ['range'], 'Only there.') },
  ),
  write('text', 'break.insert', 'Insert a break.', {
    at: position(),
    breakType: oneOf('Kind.', 'page', 'column', 'line'),
  }),
  write('text', 'break.delete', 'Delete a break.', { breakId: name('Break; block.get lists them.') }),
  write(
    'text',
    'section.text.set',
    'Rewrite the text below a heading, up to the next one. Only paragraphs that differ change; objects are never lost.',
    {
      within: section('Section.'),
      paragraphs: listOf(
        record({ text: text('Text.'), styleId: name('Paragraph style; as those around it without one.') }, ['text']),
        'All paragraphs that are to stand there.',
        0,
      ),
    },
  ),
  write('text', 'range.deleteBetween', 'Delete all paragraphs and tables from one block to another, both included.', {
    startBlockId: name('First block.'),
    endBlockId: name('Last block, in the body or in the same cell.'),
  }),
  write(
    'paragraphs',
    'paragraph.insert',
    'Insert a paragraph before or after a block. It is no entry of a list: text.insert with a line break at the end of one begins the next.',
    {},
    {
      id: newId,
      after: name('Block after which it goes.'),
      before: name('Block before which it goes.'),
      text: text('Its text.'),
      inheritTypography: flag('Takes over how the letters beside it look.'),
      comment,
    },
    { without: { position: 'after and before say where.' } },
  ),
  write('paragraphs', 'paragraph.split', 'Split a paragraph.', { at: position() }),
  write('paragraphs', 'paragraph.merge', 'Join two neighbouring paragraphs.', {
    firstBlockId: name('First paragraph, whose format stays.'),
    secondBlockId: name('Second paragraph.'),
  }),
  write('paragraphs', 'paragraph.delete', 'Delete paragraphs.', { blockIds: names('Paragraphs.') }),
  write(
    'paragraphs',
    'paragraph.format',
    'Format paragraphs, or give them a style. A style takes entries out of their list, and those below count anew; with listType and listLevel beside it they stay.',
    { blockIds: names('Paragraphs.'), format: paragraphFormat },
  ),
  write(
    'paragraphs',
    'paragraph.list',
    'Change lists; paragraph.format with a listType makes them.',
    {
      blockIds: names('Paragraphs.'),
      action: oneOf(
        'What happens; apply joins the list of listId, or makes one of a definition.',
        'apply',
        'promote',
        'demote',
        'continue',
        'restart',
        'startNew',
        'updateDefinition',
      ),
    },
    {
      level: whole('Level from 0.', 0, 8),
      startAt: whole('First number.', 0, 32_767),
      listId: name('List to join.'),
      definition: record(
        {
          kind: oneOf('Kind.', 'bullet', 'numbering', 'multilevel'),
          name: name('Name shown to people.'),
          levels: listOf(record(levelFields, ['level']), 'Levels that differ from the usual ones.'),
        },
        ['kind', 'levels'],
        'How a list counts: apply makes one, updateDefinition changes that of the paragraphs.',
      ),
    },
  ),
  write('paragraphs', 'document.blocks.move', 'Move blocks.', { blockIds: names('Blocks in a row.') }, afterBlock),
  write('paragraphs', 'document.blocks.copy', 'Copy blocks.', { blockIds: names('Blocks in a row.') }, afterBlock),
  write('paragraphs', 'horizontalLine.insert', 'Insert a line across the page.', {}, afterBlock),
  write('paragraphs', 'style.set', 'Create or change a style.', {
    style: record(
      {
        id: name('Style.'),
        name: name('Name shown to people; new ones need it.'),
        type: oneOf('Kind.', 'paragraph', 'character'),
        basedOn: name('Style that it adds to.'),
        nextStyleId: name('Style of the paragraph after it.'),
        textFormat,
        paragraphFormat,
        linkedStyleId: name('Character style that goes with a paragraph style, or the other way round.'),
        quickStyle: flag('Stands among those offered first.'),
        outlineLevel: whole('Level in the outline, from 0.', 0, 8),
      },
      ['id'],
      'Only what is named changes.',
    ),
  }),
  write('paragraphs', 'style.delete', 'Delete a style.', { styleId: name('Style.') }),
  write(
    'templates',
    'style.roles.bind',
    'Say which styles play which parts, such as "heading1" or "body".',
    {
      bindings: listOf(
        record({ role: name('Part.'), styleId: name('Paragraph style.') }, ['role', 'styleId']),
        'One for each part.',
      ),
    },
    {},
    { batchable: false },
  ),
  write(
    'templates',
    'template.profile.set',
    'Note the places that a template leaves to its writers.',
    {
      profile: record(
        {
          key: name('Key of the profile.'),
          slots: listOf(
            record(
              {
                key: name('Key of the place.'),
                controlTag: name('Tag of the content control that holds it.'),
                kind: oneOf(
                  'An instruction goes before the document is finished.',
                  'content',
                  'instruction',
                  'optional',
                ),
                required: flag('It must be filled.'),
                role: name('Part whose style its paragraphs take.'),
              },
              ['key', 'controlTag', 'kind'],
            ),
            'Places.',
          ),
        },
        ['key', 'slots'],
        'The whole profile.',
      ),
    },
    {},
    { batchable: false },
  ),
  write(
    'templates',
    'template.fill',
    'Fill places of a template, one text for each of their paragraphs.',
    {
      profile: name('Key of the profile.'),
      slots: listOf(
        record({ key: name('Key of the place.'), paragraphs: listOf({ type: 'string' }, 'Texts.') }, [
          'key',
          'paragraphs',
        ]),
        'Places.',
      ),
    },
    { mode: oneOf('Whether places that hold text are refused.', 'fillEmpty', 'replace') },
    { batchable: false },
  ),
  write(
    'templates',
    'template.stripInstructions',
    'Delete instructions of a template.',
    { profile: name('Key of the profile.'), keys: names('Keys of the places.') },
    {},
    { batchable: false },
  ),
]
