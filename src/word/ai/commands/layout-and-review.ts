import type { AiSchema } from '@/core/ai'
import {
  flag,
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
import { afterBlock, write } from './row'
import { commentFields } from './text'

const sectionId = name('Section; context.get lists them under layout.')
const noteText = { text: text('What it says.') }
const sectionType = oneOf('Where it begins.', 'nextPage', 'continuous', 'evenPage', 'oddPage')
const comment = { commentId: name('Comment.') }
const controlFields = {
  title: text('Title.'),
  tag: text('Tag.'),
  placeholder: text('Shown while it is empty.'),
  lock: oneOf('What people may change.', 'unlocked', 'sdtLocked', 'contentLocked', 'sdtContentLocked'),
}
const clientKey = name('Your key for the page: the same key replaces it.')
const property = { name: name('Name.') }

export const layoutCommands = [
  write('layout', 'section.insert', 'Begin a section.', {}, { ...afterBlock, sectionType }),
  write('layout', 'section.delete', 'Take a section break away: its text joins the section after it.', { sectionId }),
  write('layout', 'section.format', 'Set up the pages of a section.', {
    sectionId,
    format: record(
      {
        pageSize,
        marginTop: number('Pixels.', 0, 2112),
        marginRight: number('Pixels.', 0, 2112),
        marginBottom: number('Pixels.', 0, 2112),
        marginLeft: number('Pixels.', 0, 2112),
        columnCount: whole('Columns.', 1, 12),
        columnGap: number('Pixels between columns.', 0),
        columnSeparator: flag('A line between columns.'),
        marginHeader: number('Pixels from the edge to the header.', 0, 2112),
        marginFooter: number('Pixels from the edge to the footer.', 0, 2112),
        sectionType: sectionType,
        pageColor: text('Six hexadecimal digits.', { pattern: '^[0-9a-fA-F]{6}$' }),
        watermark: text('Text behind the pages; none when empty.'),
      },
      [],
      'Only what is named changes.',
    ),
  }),
  write(
    'layout',
    'headerFooter.set',
    'Write a header or footer. {{PAGE}} and {{NUMPAGES}} stand for the numbers.',
    { sectionId, kind: oneOf('Which.', 'header', 'footer'), ...noteText },
    {
      variant: oneOf('Pages.', 'default', 'first', 'even'),
      includePageNumber: flag('Adds the page number.'),
      differentFirstPage: flag('The first page has its own.'),
      differentOddEven: flag('Even pages have their own.'),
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
      pageNumberStart: whole('Number of the first page of the section.'),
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
  write('layout', 'document.property.set', 'Set a custom property of the document.', {
    ...property,
    value: { type: ['string', 'number', 'boolean'], description: 'Value.' },
    category: { const: 'custom' },
    valueType: oneOf('Kind of value.', 'string', 'number', 'boolean', 'date'),
  }),
  write('layout', 'document.property.delete', 'Delete a custom property of the document.', {
    ...property,
    category: { const: 'custom' },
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
      ...controlFields,
    },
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
    values: listOf(record({ kind: { const: 'text' }, text: text('Text.') }, ['kind', 'text']), 'Its content.'),
  }),
  write(
    'controls',
    'checkBox.insert',
    'Insert a check box.',
    { at: position(), kind: oneOf('Kind.', 'contentControl', 'formField', 'symbol') },
    { checked: flag('Ticked.'), title: text('Title.'), tag: text('Tag.') },
  ),
  write('controls', 'checkBox.update', 'Tick or clear a check box.', {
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
    checked: flag('Ticked.'),
  }),
]

const expectedText = text('Text that the comment is about; what stands there now without it.')
const suggested: AiSchema = {
  anyOf: [
    record({ type: { const: 'text.replace' }, expectedText, replacement: text('New text.') }, ['type', 'replacement']),
    record({ type: { const: 'text.delete' }, expectedText }, ['type']),
    record({ type: { const: 'text.format' }, expectedText, format: textFormat }, ['type', 'format']),
    record({ type: { const: 'paragraph.format' }, expectedText, format: paragraphFormat }, ['type', 'format']),
  ],
}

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
        'The words, and the paragraph or section in which they are.',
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
  ),
  write('review', 'comment.reply', 'Answer a comment.', comment, content),
  write('review', 'comment.edit', 'Change a comment.', comment, content),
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
  write('review', 'history.undo', 'Take the last step back.', {}, {}, { batchable: false }),
  write('review', 'history.redo', 'Do again what was taken back.', {}, {}, { batchable: false }),
]
