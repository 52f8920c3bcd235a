/*
 * Describes the writes on sections, headers, notes, document properties, content controls,
 * comments and tracked changes as schemas; nothing here carries them out. Small pieces at the top
 * are spread into several commands, so a change to one reaches each command that uses it. They are
 * evaluated on import, which is why a piece has to stand above its first use. index.ts joins both
 * exported lists with those of its neighbours and adds cost and prerequisite by the type of a
 * command, so types have to match the keys there.
 */
import type { AiSchema } from '@/core/ai'
import {
  type CheckBoxSymbol,
  type ContentControlBinding,
  NOTE_NUMBER_FORMATS,
  type NoteSettings,
  type WordSection,
} from '@/word/model'
import {
  fieldsOf,
  flag,
  hexColor,
  languageTag,
  listOf,
  name,
  names,
  number,
  oneOf,
  pageSize,
  paragraphFormat,
  position,
  range,
  record,
  scanDraft,
  section,
  shared,
  text,
  textFormat,
  whole,
  content,
} from '../schemas'
import { newId, afterBlock, write } from './row'
import { commentFields } from './text'

/**
 * Taken by section.delete, section.format, headerFooter.set and headerFooter.configure, and by the
 * part of a match in headerFooter.text.replace. section.insert doesn't take it, because it says
 * with afterBlock where the new section goes.
 */
const sectionId = name('Section; context.get lists them under layout.')
/**
 * Serves both section.insert and section.format, so a section can be changed later to whatever it
 * could begin as. A value added here is offered in both.
 */
const sectionType = oneOf('Where it begins.', 'nextPage', 'continuous', 'evenPage', 'oddPage')
/**
 * Spread into commands on a comment that exists already. comment.add has no use for it, and
 * comment.deleteAll chooses by author and state instead of by id.
 */
const comment = { commentId: name('Comment.') }
/**
 * Shared by contentControl.insert and contentControl.update, so what can be set at first can be
 * changed later. sensitive is left out of the binding on purpose: sensitiveBlocks in
 * block-records.ts reads it to decide what applications may see. A condition requires only its
 * operator, since exists and notExists compare with nothing: { operator: "exists" } is complete,
 * while greaterThan goes with a value such as 100. In index.ts, withTagSchema can exchange tag for
 * the host's own form.
 */
const controlFields = {
  title: text('Title.'),
  tag: text('Tag.'),
  placeholder: text('Shown while it is empty.'),
  lock: oneOf('What people may change.', 'unlocked', 'sdtLocked', 'contentLocked', 'sdtContentLocked'),
  binding: record(
    fieldsOf<ContentControlBinding>()(
      {
        key: name('Name of the value that it shows.'),
        valueType: oneOf('Kind of value.', 'text', 'richText', 'image', 'date', 'number', 'boolean'),
        format: name('How the value is written, such as "yyyy-MM-dd".'),
        region: oneOf('Whether it is repeated for each value of a list.', 'single', 'repeating'),
        condition: record(
          {
            operator: oneOf(
              'Test.',
              'exists',
              'notExists',
              'equals',
              'notEquals',
              'contains',
              'greaterThan',
              'lessThan',
            ),
            value: { type: ['string', 'number', 'boolean'], description: 'What the value is compared with.' },
          },
          ['operator'],
          'When its content stays.',
        ),
        xpath: name('Where the value stands in a Custom XML part.'),
        storeItemId: name('Id of that part.'),
        prefixMappings: name('Namespaces of the path, such as "xmlns:a=\'urn:a\'".'),
      },
      { sensitive: 'People say what is hidden from applications.' },
    ),
    [],
    'The data that it shows, all of it at once.',
  ),
}
/**
 * Makes the two signs of checkBox.update. The pattern accepts "x" but neither an empty text nor
 * "xx", and the font may be left out because only char is required.
 */
const symbol = (description: string) =>
  record(
    fieldsOf<CheckBoxSymbol>()({ char: text('One letter.', { pattern: '^.$' }), font: name('Its font.') }, {}),
    ['char'],
    description,
  )
/**
 * The three commands that write whole pages take it: scan.applyReconstruction, page.setModel and
 * template.instantiate. It is the caller's own name for a page, not a sectionId, and sectionFields
 * therefore withholds the field of the same name.
 */
const clientKey = name('Your key for the page: the same key replaces it.')
/**
 * Names the property for both document.property.set and document.property.delete. Each puts
 * OWN_PROPERTY beside it, since the name alone doesn't say what sort of property is meant.
 */
const property = { name: name('Name.') }

/**
 * Takes 0 to 2112, both included, and describes itself as plain pixels when called without words.
 * columnGap states the same limits by itself, so a new limit here has to be repeated there.
 */
const pixels = (description = 'Pixels.') => number(description, 0, 2112)
/**
 * The model keeps these under pageMargins, which sectionFields leaves out in favour of this flat
 * form; section.format puts the two together. Because each side is a field of its own, {
 * marginLeft: 96 } changes one side and leaves the others. Header and footer count from the edge
 * of the page, not from the text: with marginHeader 48 and marginTop 96, the header begins 48
 * pixels above the place where the text does.
 */
const margins = {
  marginTop: pixels(),
  marginRight: pixels(),
  marginBottom: pixels(),
  marginLeft: pixels(),
  marginHeader: pixels('Pixels from the edge to the header.'),
  marginFooter: pixels('Pixels from the edge to the footer.'),
}
/**
 * Footnotes and endnotes differ only in where they can stand, so the caller passes these places
 * and the rest is the same. No field is required: { numberingStart: 5 } is enough to begin at 5.
 * Numbers start at 1 here, unlike those of lines in sectionFields, which may start at 0.
 */
const noteSettings = (description: string, ...places: readonly string[]) =>
  record(
    fieldsOf<NoteSettings>()(
      {
        position: oneOf('Where they stand.', ...places),
        numberingFormat: oneOf('How they are counted.', ...NOTE_NUMBER_FORMATS),
        numberingStart: whole('First number.', 1, 32_767),
        numberingRestart: oneOf('Where it begins anew.', 'continuous', 'eachSect', 'eachPage'),
      },
      {},
    ),
    [],
    description,
  )
/**
 * Header and footer are taken out of the type because the headerFooter commands write them. The
 * second map gives the reason for each field that applications don't get. columnTracks belongs
 * with columnCount: columns of 200 and 400 pixels take a columnCount of 2 and two tracks, the
 * first with its space, as space counts to the next column. In lineNumbers, null differs from
 * leaving the field out: null removes the numbers, while a field that isn't named stays as it is.
 * With countBy 5 the numbers shown are 5, 10, 15.
 */
const sectionFields = fieldsOf<Omit<WordSection, 'header' | 'footer'>>()(
  {
    pageSize,
    sectionType,
    columnCount: whole('Columns.', 1, 12),
    columnGap: number('Pixels between columns.', 0, 2112),
    columnTracks: listOf(
      record({ width: pixels(), space: pixels('Pixels to the next column.') }, ['width']),
      'Columns of different widths, in the place of columnGap; as many as columnCount says.',
    ),
    columnSeparator: flag('A line between columns.'),
    rightToLeft: flag('The first column stands at the right.'),
    pageColor: hexColor('Six hexadecimal digits.'),
    pageBorder: record(
      {
        preset: oneOf('Whether there is one.', 'box', 'none'),
        color: hexColor('Six hexadecimal digits.'),
        sizePt: number('Width in points.', 0.25, 12),
      },
      ['preset'],
      'Line round the pages.',
    ),
    watermark: text('Text behind the pages; none when empty.'),
    lineNumbers: {
      anyOf: [
        record({
          countBy: whole('Shows every so many numbers.', 1, 100),
          start: whole('First number.', 0, 32_767),
          restart: oneOf('Where it begins anew.', 'newPage', 'newSection', 'continuous'),
          distance: pixels('Pixels from the text.'),
        }),
        { type: 'null' },
      ],
      description: 'Numbers beside the lines; null takes them away.',
    },
    footnoteSettings: noteSettings('Footnotes.', 'pageBottom', 'beneathText'),
    endnoteSettings: noteSettings('Endnotes.', 'docEnd', 'sectEnd'),
    suppressEndnotes: flag('Leaves the endnotes to the section after it.'),
  },
  {
    pageMargins: 'marginTop and the others set them.',
    docGridLinePitch: 'Follows from the language of the document.',
    textDirection: 'Comes with documents whose lines run down the page.',
    clientKey: 'page.setModel sets it.',
    isOpenInForms: 'Comes with the form.',
  },
)

/**
 * As a const, the schema accepts this one category and no other. Title and language aren't set
 * this way but by document.title.set and document.language.set. The type stays literal through as
 * const.
 */
const OWN_PROPERTY = { const: 'custom', description: 'Only properties that people or programs have added.' } as const

/**
 * Holds two groups, layout and controls, named by the first argument of each command.
 * headerFooter.set writes content and points to headerFooter.configure for links and page numbers,
 * so the two have to agree on who takes which field. contentControl.insert takes either blockIds
 * or a range, and neither can therefore be demanded alone. sizeHalfPoints counts halves: 24 means
 * 12 points, and the limits 2 and 3168 mean 1 and 1584 points. Types listed here count as offered
 * in index.ts, where a model command that is neither offered nor in LEFT_OUT fails to compile.
 */
export const layoutCommands = [
  write('layout', 'section.insert', 'Begin a section.', {}, { ...afterBlock, sectionType }),
  write(
    'layout',
    'section.delete',
    'Take a section break away: its text joins the section after it.',
    { sectionId },
    {},
    { without: { removeEmpty: 'text.delete and paragraph.delete take text away.' } },
  ),
  write('layout', 'section.format', 'Set up the pages of a section.', {
    sectionId,
    format: record({ ...sectionFields, ...margins }, [], 'Only what is named changes.'),
  }),
  write(
    'layout',
    'headerFooter.set',
    'Write a header or footer. {{PAGE}} and {{NUMPAGES}} stand for the numbers.',
    { sectionId, kind: oneOf('Which.', 'header', 'footer') },
    {
      ...content,
      variant: oneOf('Pages.', 'default', 'first', 'even'),
      includePageNumber: flag('Adds the page number.'),
      differentFirstPage: flag('The first page has its own.'),
      differentOddEven: flag('Even pages have their own.'),
    },
    {
      without: {
        content: 'body makes it.',
        format: 'body has formats.',
        remove: 'An empty text does.',
        linkedToPrevious: 'headerFooter.configure sets it.',
        pageNumberFormat: 'headerFooter.configure sets it.',
        pageNumberStart: 'headerFooter.configure sets it.',
      },
    },
  ),
  write(
    'layout',
    'headerFooter.configure',
    'Say which headers or footers a section has, and how its pages are numbered.',
    { sectionId, kind: oneOf('Which.', 'header', 'footer') },
    {
      variant: oneOf('Pages.', 'default', 'first', 'even'),
      includePageNumber: flag('Adds the page number.'),
      differentFirstPage: flag('The first page has its own.'),
      differentOddEven: flag('Even pages have their own.'),
      linkedToPrevious: flag('Takes over those of the section before.'),
      pageNumberFormat: oneOf(
        'How page numbers are written.',
        'decimal',
        'lowerRoman',
        'upperRoman',
        'lowerLetter',
        'upperLetter',
      ),
      pageNumberStart: whole('Number of the first page of the section.', 0, 32_767),
    },
  ),
  write('layout', 'headerFooter.text.replace', 'Replace text in a header or footer that text.find has found.', {
    part: record(
      {
        sectionId,
        kind: oneOf('Which.', 'header', 'footer'),
        variant: oneOf('Pages.', 'default', 'first', 'even'),
        paragraphIndex: whole('Paragraph from 0.'),
      },
      ['sectionId', 'kind', 'variant', 'paragraphIndex'],
      'The part of the match, unchanged.',
    ),
    start: whole('Beginning of the match.'),
    end: whole('End of the match.'),
    expectedText: text('Text that is there now.'),
    replacement: text('New text.'),
  }),
  write(
    'layout',
    'note.separator.set',
    'Set what stands between text and notes; the usual line without content.',
    {
      kind: oneOf('Notes.', 'footnote', 'endnote'),
      part: oneOf('Which.', 'separator', 'continuationSeparator', 'continuationNotice'),
    },
    {
      content: record(
        {
          line: flag('Draws a line.'),
          paragraphs: listOf(
            record({ runs: listOf(record({ text: text('Text.') }, ['text']), 'Text.') }, ['runs']),
            'Paragraphs.',
          ),
        },
        [],
        'A line, text or both.',
      ),
    },
  ),
  write('layout', 'scan.applyReconstruction', 'Add a scanned page as a section, once scan.check finds it ready.', {
    clientKey,
    draft: scanDraft,
  }),
  write('layout', 'page.setModel', 'Write whole pages under a key of your own, as a section.', {
    clientKey,
    model: shared('page', 'What they hold.'),
  }),
  write(
    'layout',
    'template.instantiate',
    'Write whole pages from a template: {{name}} in its texts stands for a value.',
    { clientKey, model: shared('page', 'The template.') },
    {
      bindings: {
        type: 'object',
        additionalProperties: { type: ['string', 'number', 'boolean', 'null'] },
        description: 'Values by name.',
      },
      conditions: {
        type: 'object',
        additionalProperties: { type: 'boolean' },
        description: 'Blocks whose condition is false here are left out.',
      },
    },
  ),
  write('layout', 'document.title.set', 'Set the title of the document.', { title: text('Title.') }),
  write('layout', 'document.language.set', 'Set the language of the document.', { language: languageTag }),
  write(
    'layout',
    'document.property.set',
    'Set a custom property of the document.',
    {
      ...property,
      value: { type: ['string', 'number', 'boolean'], description: 'Value.' },
      category: OWN_PROPERTY,
      valueType: oneOf('Kind of value.', 'string', 'number', 'boolean', 'date'),
    },
    {},
    { without: { formatId: 'The document numbers its properties.' } },
  ),
  write('layout', 'document.property.delete', 'Delete a custom property of the document.', {
    ...property,
    category: OWN_PROPERTY,
  }),
  write('layout', 'customXml.write', 'Write a Custom XML part, which templates and other programs read.', {
    namespace: text('Namespace of its root element.'),
    localName: name('Name of its root element.'),
    xml: name('The whole part.'),
  }),
  write(
    'controls',
    'contentControl.insert',
    'Put a content control around paragraphs or text.',
    {},
    {
      blockIds: names('Paragraphs or tables.'),
      range: range('Text within one paragraph.'),
      id: newId,
      ...controlFields,
    },
    { without: { takeoverControlIds: 'For co-authors only.' } },
  ),
  write(
    'controls',
    'contentControl.update',
    'Change a content control.',
    { id: name('Content control.') },
    controlFields,
  ),
  write('controls', 'contentControl.unwrap', 'Remove a content control and keep what it holds.', {
    id: name('Content control.'),
  }),
  write('controls', 'contentControl.delete', 'Delete a content control with what it holds.', {
    id: name('Content control.'),
  }),
  write('controls', 'contentControl.data.set', 'Fill a content control. This is never marked as a tracked change.', {
    id: name('Content control.'),
    values: listOf(
      {
        anyOf: [
          record({ kind: { const: 'text' }, text: text('Text.') }, ['kind', 'text']),
          record({ kind: { const: 'empty' } }, ['kind'], 'It asks again what it asked.'),
          record({ kind: { const: 'richText' }, paragraphs: shared('richText', 'Paragraphs.') }, [
            'kind',
            'paragraphs',
          ]),
          record(
            {
              kind: { const: 'image' },
              assetId: name('Registered picture.'),
              altText: text('What it shows.'),
              widthPx: number('Width in pixels.', 1),
              heightPx: number('Height in pixels.', 1),
            },
            ['kind', 'assetId'],
          ),
        ],
      },
      'Its content.',
    ),
  }),
  write(
    'controls',
    'checkBox.insert',
    'Insert a check box.',
    { at: position(), kind: oneOf('Kind.', 'contentControl', 'formField', 'symbol') },
    { id: newId, checked: flag('Ticked.'), title: text('Title.'), tag: text('Tag.') },
  ),
  write(
    'controls',
    'checkBox.update',
    'Tick or clear a check box, or change how it looks.',
    {
      target: record(
        {
          kind: oneOf('Kind.', 'contentControl', 'formField', 'symbol'),
          id: name('Content control.'),
          fieldId: name('Form field.'),
          at: position('Place of the symbol.'),
        },
        ['kind'],
        'Check box.',
      ),
    },
    {
      checked: flag('Ticked.'),
      checkedSymbol: symbol('Sign of a ticked content control.'),
      uncheckedSymbol: symbol('Sign of a cleared content control.'),
      defaultChecked: flag('Whether a form field is ticked at first.'),
      enabled: flag('Whether people can tick a form field.'),
      sizeHalfPoints: {
        anyOf: [whole('Half points.', 2, 3168), { type: 'null' }],
        description: 'Size of a form field in half points; that of the text with null.',
      },
    },
  ),
]

/**
 * Shared by the four shapes of a suggestion, none of which requires it.
 * comment.replaceAnchoredContent has a field of the same name with its own description, so a
 * change here doesn't reach that one.
 */
const expectedText = text('Text that the comment is about; what stands there now without it.')
/**
 * The const in type tells the shapes apart, and each requires just what it can't do without. {
 * type: "text.replace", replacement: "new" } fits; { type: "text.format" } fits none, because its
 * format is missing. comment.add allows at most eight of them in one suggestion.
 */
const suggested: AiSchema = {
  anyOf: [
    record({ type: { const: 'text.replace' }, expectedText, replacement: text('New text.') }, ['type', 'replacement']),
    record({ type: { const: 'text.delete' }, expectedText }, ['type']),
    record({ type: { const: 'text.format' }, expectedText, format: textFormat }, ['type', 'format']),
    record({ type: { const: 'paragraph.format' }, expectedText, format: paragraphFormat }, ['type', 'format']),
  ],
}

/**
 * comment.add demands no field of its own, since range, blockId and find are three ways to say
 * what the comment is about. Leaving a field out widens some commands: revision.accept without
 * revisionIds takes all changes, and comment.deleteAll without resolved takes open and resolved
 * comments alike, where true means only resolved and false only open ones. Undo and redo aren't
 * batchable, because they act on steps already made and can't be part of a new one.
 */
export const reviewCommands = [
  write(
    'review',
    'comment.add',
    'Comment on a range, a whole block, or words that stand there once.',
    {},
    {
      ...content,
      range: range(),
      blockId: name('Paragraph that the comment is about as a whole.'),
      find: record(
        { blockId: name('Paragraph.'), within: section('Section.'), text: name('Words that the comment is about.') },
        ['text'],
        'The words, and where they are: either blockId or within.',
      ),
      suggestion: record(
        {
          summary: text('What it is for.'),
          operations: { ...listOf(suggested, 'A change of text alone, or changes of format.'), maxItems: 8 },
        },
        ['operations'],
        'A change that people can apply from the comment.',
      ),
      marker: commentFields['marker']!,
      externalId: commentFields['externalId']!,
    },
    { without: { scope: 'blockId says it.' } },
  ),
  write('review', 'comment.reply', 'Answer a comment.', comment, content),
  write('review', 'comment.edit', 'Change a comment.', comment, content, {
    without: { suggestionStatus: 'People decide on suggestions.' },
  }),
  write('review', 'comment.resolve', 'Resolve or reopen a comment.', { ...comment, resolved: flag('Resolved.') }),
  write('review', 'comment.delete', 'Delete a comment with its answers.', comment),
  write(
    'review',
    'comment.deleteAll',
    'Delete comments.',
    {},
    {
      authors: names('Only those of these people.'),
      resolved: flag('Only resolved ones, or only open ones.'),
    },
  ),
  write('review', 'comment.replaceAnchoredContent', 'Replace the text that a comment is about; the comment stays.', {
    ...comment,
    expectedText: text('Text that is there now.'),
    text: text('New text.'),
  }),
  write(
    'review',
    'tracking.set',
    'Switch the tracking of changes on or off.',
    {},
    {
      enabled: flag('Tracked.'),
      trackFormatting: flag('Formats are tracked, too.'),
      trackMoves: flag('Text that moves is tracked as moved.'),
    },
  ),
  write('review', 'revision.accept', 'Accept tracked changes, or all.', {}, { revisionIds: names('Changes.') }),
  write('review', 'revision.reject', 'Reject tracked changes, or all.', {}, { revisionIds: names('Changes.') }),
  write(
    'review',
    'history.undo',
    'Take back the last step of the application itself; what people did stays.',
    {},
    {},
    { batchable: false },
  ),
  write('review', 'history.redo', 'Do again what the application took back.', {}, {}, { batchable: false }),
]
