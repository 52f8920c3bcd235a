/*
 * Builds the table of commands through which an AI edits links, bookmarks, captions,
 * cross-references, fields, tables of contents, notes, indexes, tables of authorities and
 * citations. Nothing here touches a document: each row joins a command name and a description to
 * input schemas put together when the module loads, and the rows leave through
 * `referenceCommands`. Schemas that several rows need are constants, so a changed text or limit
 * reaches every row that uses it. The constants must stand above the table, since reading a
 * `const` before its declaration has run throws. Many commands take ids that `context.get` lists
 * or that belong to things already in the document.
 */
import type { AiSchema } from '@/core/ai'
import {
  address,
  content,
  flag,
  languageTag,
  listOf,
  name,
  names,
  oneOf,
  position,
  range,
  record,
  section,
  text,
  whole,
} from '../schemas'
import { afterBlock, newId, within, write } from './row'

/**
 * Bounds every level to 1 through 9, the range of Word's heading levels and of its TOC 1 to TOC 9
 * styles, so 0 and 10 fall outside. Table of contents options, caption chapters and the levels of
 * `field.insert` all go through it and differ only in their description. With `minLevel` 1 and
 * `maxLevel` 3, for instance, a table collects headings of levels 1, 2 and 3.
 */
const level = (description: string) => whole(description, 1, 9)

/** What a table of contents collects and how it looks. */
const tocOptions: Readonly<Record<string, AiSchema>> = {
  title: text(
    'Heading above the entries. Defaults to the kind\'s own Word heading ("Table of Contents", "Table of Figures", "Table of Tables"); pass an empty string to insert no heading, which is what replacing a static table that already has one needs.',
  ),
  minLevel: level('First level of headings.'),
  maxLevel: level('Deepest level of headings.'),
  hyperlinks: flag('Entries link to their heading. Default true.'),
  pageNumbers: flag('Entries carry page numbers. Default true.'),
  rightAlignPageNumbers: flag(
    'Page numbers sit at the right margin. Default true. Turning it off leaves `tabLeader` nothing to draw along, so the leader is ignored.',
  ),
  tabLeader: oneOf(
    'Fill drawn along the tab to the page number. Needs `rightAlignPageNumbers`.',
    'none',
    'dot',
    'heavy',
    'hyphen',
    'middleDot',
    'underscore',
  ),
  outlineLevels: flag('Collect paragraphs by outline level. Default true, and false once another source is named.'),
  styleLevels: listOf(
    record({ styleId: name('Style.'), level: level('Level.') }, ['styleId', 'level']),
    'Collect paragraphs carrying these styles at these levels.',
  ),
  entryFields: flag('Collect `TC` entry fields.'),
  entryFieldIdentifier: text('Only `TC` fields with this identifier. Implies `entryFields`.'),
  entryFieldMinLevel: level('First level of `TC` fields.'),
  entryFieldMaxLevel: level('Deepest level of `TC` fields.'),
  useOutlineLevels: flag('Collect paragraphs by their own outline level rather than by style.'),
  bookmark: text('Collect only from inside this bookmark.'),
  captionLabel: text(
    'Build a caption list instead of a table of contents, for example "Figure" or "Table". The label has to match the `SEQ` identifier the captions use.',
  ),
  excludeCaptionLabel: flag("Omit the caption's own label and number from each entry."),
  pageSeparator: text('Text between an entry and its page number. Defaults to a tab.'),
  pageSequenceIdentifier: text('Prefix page numbers with this `SEQ` counter, for chapter page numbers.'),
  sequenceSeparator: text('Separator between the sequence prefix and the page number.'),
  hidePageNumbersInWebLayout: flag('Hide page numbers in web layout while keeping them in print.'),
  preserveTabs: flag('Keep tab characters found inside an entry.'),
  preserveNewlines: flag('Keep line breaks found inside an entry.'),
  manual: flag(
    "Word's Manual Table: placeholder paragraphs with the TOC styles and no field. `toc.update` cannot refresh it.",
  ),
  contentControl: flag(
    'Wrap the table in a content control with a `Table of Contents` docPartObj, as Word\'s Automatic Table gallery entries do; that is what gives the table its grey "Update Table" bar in Word. Default false, matching Custom Table of Contents.',
  ),
  formatPreset: oneOf(
    "Word's Formats gallery. Each preset rewrites the TOC 1…TOC 9 styles; `template`, the default, rewrites none.",
    'template',
    'classic',
    'distinctive',
    'fancy',
    'modern',
    'formal',
    'simple',
  ),
}

/**
 * `as const` keeps these as a tuple of literal types; a plain array would widen to `string[]`, and
 * the exact names would be lost to the type checker when `insertAs` spreads them into `oneOf`. The
 * list is flat: the forms for notes, captions and numbered paragraphs stand side by side, and the
 * schema does not tie a form to a `targetType`. `entireCaption`, for example, has its meaning only
 * where the target is a caption.
 */
const FORMS = [
  'text',
  'pageNumber',
  'aboveBelow',
  'paragraphNumber',
  'paragraphNumberNoContext',
  'paragraphNumberFullContext',
  'noteNumber',
  'noteNumberFormatted',
  'entireCaption',
  'labelAndNumber',
  'captionText',
] as const

/**
 * Shared by `caption.insert` and `field.insert`, so a format added here is offered for captions
 * and for inserted fields alike. The fourth item reads 4 in `arabic`, IV in `upperRoman`, iv in
 * `lowerRoman`, D in `upperLetter` and d in `lowerLetter`.
 */
const numberFormat = oneOf(
  'How numbers are written.',
  'arabic',
  'upperRoman',
  'lowerRoman',
  'upperLetter',
  'lowerLetter',
  'chineseCounting',
  'decimalEnclosedCircle',
)
/**
 * Offered when a reference is inserted and when it is edited, but not by `reference.link`, whose
 * callers cannot set it.
 */
const preserveFormatting = flag('Keeps its format when it is updated.')
/**
 * Differs from the form `aboveBelow` in `insertAs`: that form is itself what the reference shows,
 * while this flag adds the word to whichever form was chosen. A reference showing the paragraph
 * number 2.1 would then read "2.1 above" when its target stands earlier in the text.
 */
const includePosition = flag('Adds "above" or "below".')
/**
 * Taken by `footnote.add` and `endnote.add`, where it stands beside the shared `content` fields.
 * The two edit commands pass `content` alone, so the mark is chosen when the note is made.
 */
const customMark = name('A mark in the place of the number, such as "*".')
/**
 * The anchors allow exactly one character: "A" passes, while "AB" and an empty text do not. The
 * dot takes characters of other scripts too, unlike the pattern of `entryIdentifier` in
 * `field.insert`, which admits only A to Z.
 */
const letter = text('Letter.', { pattern: '^.$' })
/**
 * Spread into `index.insert` next to the place of insertion and handed over whole to
 * `index.options`, so whatever can be set at the start can be changed later, and a key added here
 * appears in both. The separators work together: with ", " after the entry, ", " between pages and
 * "–" inside a range, an entry reads "ships, 3, 7–9". With a page sequence and "-" as
 * `sequenceSeparator`, page 5 of chapter 2 reads "2-5". `letterRange` needs both its ends; a
 * single letter is given as the same start and end.
 */
const indexOptions: Readonly<Record<string, AiSchema>> = {
  title: text('Heading above it.'),
  columns: whole('Columns.', 1, 4),
  includeHeadings: flag('A letter above each group.'),
  runIn: flag('Subentries stand on the line of their entry.'),
  tabLeader: oneOf('What leads to page numbers.', 'none', 'dot', 'hyphen', 'underscore'),
  bookmark: name('Only entries inside of this bookmark.'),
  identifier: name('Only entries with this identifier.'),
  sortOrder: oneOf('Order of Chinese entries.', 'stroke', 'pinyin'),
  headingFormat: text('How the letter above each group is written, such as "A" or "-A-".'),
  letterRange: record({ start: letter, end: letter }, ['start', 'end'], 'Only entries of these letters.'),
  entryPageSeparator: text('Between an entry and its pages; a comma without it.'),
  pageListSeparator: text('Between pages.'),
  pageRangeSeparator: text('Between first and last page.'),
  crossReferenceSeparator: text('Before "See".'),
  pageSequenceIdentifier: name('Puts the number of this sequence before pages.'),
  sequenceSeparator: text('Between the two numbers.'),
}
/**
 * Goes together with `targetId`, the type saying what kind of thing the id belongs to.
 * `reference.insert` lists both among its main inputs, while `reference.edit` has them among the
 * further ones, so that a reference can change what it shows and keep its target.
 */
const targetType = oneOf('Kind of target.', 'bookmark', 'heading', 'numberedItem', 'caption', 'footnote', 'endnote')
/**
 * An id read from the document's context, not a caption number or a visible text. Callers that
 * know only "Figure 3" use `reference.link` instead, which finds a caption by label and number, by
 * its paragraph or by its key.
 */
const targetId = name('Target; context.get lists them under references.')
/**
 * Stands at two levels in `reference.link`: once for the whole command and once inside each item,
 * so that single places can have a form of their own. `reference.insert` and `reference.edit` take
 * it once.
 */
const insertAs = oneOf('What is shown.', ...FORMS)
/**
 * Used when a table of contents or an index is deleted. It suits replacing a table under a heading
 * that should stay, since `toc.insert` can be told to add no heading of its own.
 */
const keepTitle = flag('Leaves the heading above it.')
/**
 * Shared by `caption.normalize` and `reference.link`, so that captions and the mentions of them
 * can be sought under the same words. Words before heading numbers are kept apart, in
 * `headingLabels`.
 */
const labels = names('Caption labels such as "Figure"; those that the document counts without it.')
/**
 * Locates words by their text, which must occur exactly once in the place searched. Only `text` is
 * required; `blockId` or `within` narrows the search when the words recur. If "see Figure 3"
 * stands in two paragraphs, the text alone does not settle which is meant, but the text with one
 * paragraph's id does. The key `within` is a `section` schema made here and not the imported
 * `within` that the linking commands take for their whole run. Items of `reference.link` and
 * `citation.link` both use this record.
 */
const find = record(
  { blockId: name('Paragraph.'), within: section('Section.'), text: name('Text that stands there once.') },
  ['text'],
  'The words, and the paragraph or section in which they are.',
)
/**
 * Because a missing value means on, a caller who wants a reference that cannot be followed has to
 * send false; leaving the flag out does not do it.
 */
const hyperlink = flag('Leads there; on without it.')
/**
 * A character style, which covers just the words of a link or reference. The `styleId` of the
 * caption commands is a different thing, as it names the style of a whole caption paragraph.
 */
const textStyleId = name('Character style that it takes.')
/**
 * Passed as the sixth argument by the three commands that turn written text into fields:
 * `caption.normalize`, `reference.link` and `citation.link`. It marks them as not to be put into a
 * batch with other commands. The argument is positional, which is why these rows write out an
 * empty `{}` for their main inputs before it.
 */
const alone = { batchable: false }
/**
 * One citation can name several works, so `items` is a list and the only required key; within an
 * item only `sourceId` is required. `locator` and `label` belong together: "12-14" alone means
 * pages 12 to 14, while "3" needs a label if it is to mean chapter 3. `suppressAuthor` serves
 * sentences that already name the author, where the citation should add just the rest.
 * `citation.insert` and `citation.edit` take the same record, so an edit also has to send its
 * `items`, not merely the detail that changes.
 */
const cluster = record(
  {
    id: name('Its id.'),
    items: listOf(
      record(
        {
          sourceId: name('Source; context.get lists them under citations.'),
          prefix: text('Words before it.'),
          suffix: text('Words after it.'),
          locator: text('Place in the work, such as "12-14".'),
          label: text('What the locator counts; pages without it.'),
          suppressAuthor: flag('Leaves the author out.'),
          suppressYear: flag('Leaves the year out.'),
          suppressTitle: flag('Leaves the title out.'),
        },
        ['sourceId'],
      ),
      'Works.',
    ),
  },
  ['items'],
  'What is cited.',
)

/**
 * No key is required, since a name comes in one of two shapes: a person in parts, or an
 * organisation under `literal` alone. "Vincent van Gogh" becomes family "Gogh", given "Vincent"
 * and the particle "van", which keeps "van" out of the family name. The hyphenated key is the
 * spelling of CSL JSON and has to stay as it is, quotes included.
 */
const people = (description: string) =>
  listOf(
    record({
      family: name('Family name.'),
      given: name('Given names.'),
      'non-dropping-particle': name('Particle before the family name, such as "van".'),
      literal: name('Name of an organisation, alone.'),
    }),
    description,
  )
/**
 * Written out as a plain schema because the value may have either of two types: a volume can
 * arrive as 12 or "12", and pages such as "12-20" fit only as text. The declared return type
 * matters, as without it TypeScript would infer `type` as `string[]` instead of checking the two
 * names against `AiSchema`.
 */
const textOrNumber = (description: string): AiSchema => ({ type: ['string', 'number'], description })
/**
 * `date-parts` is a list of dates, each itself a list of year, month and day, so even a single
 * date needs double brackets: [[2024, 5, 31]]. Shorter dates leave parts off the end, as in
 * [[2024]] or [[2024, 5]], and a span from May to August is [[2024, 5], [2024, 8]]. The inner list
 * gets its limit of three by spreading the result of `listOf` and adding `maxItems` after it,
 * where it wins over an equal key from the spread. Nothing is required, because `literal` can
 * stand in for the parts.
 */
const date = (description: string) =>
  record(
    {
      'date-parts': listOf(
        { ...listOf({ type: 'integer' }, 'Year, month, day.'), maxItems: 3 },
        'The date, such as [[2024, 5, 31]]; two for a span.',
      ),
      literal: name('A date in words, alone.'),
    },
    [],
    description,
  )
/** All that documents keep of a work. */
const source = record(
  {
    id: name('Its id.'),
    type: name('Kind, such as book, chapter, article-journal, webpage or report; document without it.'),
    author: people('Authors.'),
    editor: people('Editors.'),
    title: name('Title.'),
    'container-title': name('Journal, book or site that it stands in.'),
    issued: date('When it appeared.'),
    accessed: date('When it was read.'),
    volume: textOrNumber('Volume.'),
    issue: textOrNumber('Issue.'),
    page: textOrNumber('Pages, such as "12-20".'),
    edition: textOrNumber('Edition.'),
    publisher: name('Publisher.'),
    'publisher-place': name('City.'),
    DOI: name('DOI.'),
    URL: name('Address.'),
    ISBN: name('ISBN.'),
    ISSN: name('ISSN.'),
  },
  ['id'],
  'A work in CSL JSON.',
)

/**
 * Rows give group, command name, description, main inputs, inputs that may be left out, and
 * settings, in that order; an empty `{}` holds a place when a later argument follows. Some rows
 * depend on others: a `key` given in `caption.insert` is what `reference.link` can name as its
 * target, and `citation.insert` cites by `sourceId`, so its source has to be there first, through
 * `citation.source.upsert` if need be. `category` starts at 1 for a marked source but at 0 for
 * `authorities.insert`. `bibliography.update` takes no inputs, and its `without` setting gives the
 * reason that `fieldId` is not among them.
 */
export const referenceCommands = [
  write('references', 'link.add', 'Make text a link.', { range: range(), url: address }, { textStyleId }),
  write(
    'references',
    'link.edit',
    'Change a link.',
    { linkId: name('Link.') },
    { url: address, tooltip: text('Text under the pointer.') },
  ),
  write('references', 'link.text.set', 'Change the text of a link.', {
    linkId: name('Link.'),
    text: name('New text.'),
  }),
  write('references', 'link.remove', 'Make a link plain text.', { linkId: name('Link.') }),
  write('references', 'bookmark.add', 'Name a place.', { range: range(), name: name('Bookmark.') }),
  write('references', 'bookmark.rename', 'Rename a bookmark.', { name: name('Bookmark.'), newName: name('New name.') }),
  write('references', 'bookmark.delete', 'Delete a bookmark.', { name: name('Bookmark.') }),
  write(
    'references',
    'caption.insert',
    'Number a table or picture.',
    { target: name('Table, picture or drawing, or a paragraph.'), label: name('Such as "Table".') },
    {
      id: newId,
      text: text('What it says.'),
      position: oneOf('Place; above tables and below all else without it.', 'above', 'below'),
      key: name('A name of your own, by which reference.link finds it later.'),
      bookmarkName: name('A bookmark for it, instead of a key.'),
      styleId: name('Paragraph style.'),
      textSeparator: oneOf(
        'Between number and text; a space without it.',
        'colon',
        'emDash',
        'enDash',
        'period',
        'tab',
        'space',
      ),
      excludeLabel: flag('Shows the number alone.'),
      numberFormat,
      chapterLevel: level('Puts the number of the chapter first, which headings of this level begin.'),
      separator: text('Between the two numbers; a hyphen without it.'),
    },
  ),
  write(
    'references',
    'caption.normalize',
    'Turn typed caption numbers into fields that count, and written mentions of them into references.',
    {},
    {
      labels,
      numbering: oneOf('Whether captions are counted anew or keep the numbers as written.', 'renumber', 'preserve'),
      linkMentions: flag('Also links mentions in the text; on without it.'),
      styleId: name('Caption style.'),
      within,
      limit: whole('Most captions; 200 without it.', 1),
    },
    alone,
  ),
  write(
    'references',
    'reference.insert',
    'Refer to another place of the document.',
    {
      at: position(),
      targetType,
      targetId,
      insertAs,
    },
    { hyperlink, includePosition, preserveFormatting, textStyleId },
  ),
  write(
    'references',
    'reference.link',
    'Turn written mentions such as "see Figure 3" into references: all that are certain, or those in items.',
    {},
    {
      items: listOf(
        record(
          {
            find,
            target: record(
              {
                caption: record(
                  { label: name('Label.'), number: { type: ['string', 'integer'] } },
                  ['label', 'number'],
                  'By label and number.',
                ),
                blockId: name('The caption’s paragraph.'),
                key: name('The caption’s key.'),
              },
              [],
              'Exactly one of these.',
            ),
            insertAs,
            replace: flag('Takes the place of the words; on without it.'),
          },
          ['find', 'target'],
        ),
        'Single places.',
      ),
      labels,
      headingLabels: names('Words before heading numbers, such as "Section".'),
      within,
      insertAs,
      hyperlink,
      textStyleId,
    },
    alone,
  ),
  write(
    'references',
    'reference.edit',
    'Let a reference show something else, or lead elsewhere.',
    { fieldId: name('Reference.') },
    { targetType, targetId, insertAs, includePosition, hyperlink, preserveFormatting, textStyleId },
  ),
  write('references', 'reference.delete', 'Delete a reference.', { fieldId: name('Reference.') }),
  write(
    'references',
    'field.insert',
    'Insert a field that keeps itself up to date, such as the page number.',
    {
      at: position(),
      field: oneOf(
        'Kind.',
        'page',
        'pageCount',
        'sectionPages',
        'date',
        'time',
        'sequence',
        'styleReference',
        'documentProperty',
        'indexEntry',
        'tableEntry',
        'authorityEntry',
      ),
    },
    {
      identifier: name('Name of a sequence, such as "Figure".'),
      styleName: name('Style whose nearest text a styleReference shows.'),
      propertyName: name('Property that a documentProperty shows.'),
      indexMain: name('Word that an indexEntry puts into the index.'),
      indexSub: name('Word below it.'),
      entryText: name('Text that a tableEntry puts into the table of contents.'),
      entryLevel: level('Its level.'),
      entryIdentifier: text('Letter of the tables that collect it.', { pattern: '^[A-Z]$' }),
      numberFormat,
      chapterLevel: level('Lets a sequence begin anew at headings of this level.'),
      styleMode: oneOf(
        'What a styleReference shows in the place of the text, or where it looks.',
        'paragraphNumber',
        'paragraphNumberNoContext',
        'paragraphNumberFullContext',
        'position',
        'last',
      ),
      indexBoldPageNumber: flag('Bold page numbers of an indexEntry.'),
      indexItalicPageNumber: flag('Italic page numbers of an indexEntry.'),
      authorityBoldPageNumber: flag('Bold page numbers of an authorityEntry.'),
      authorityItalicPageNumber: flag('Italic page numbers of an authorityEntry.'),
      behavior: oneOf('What a sequence does; counts on without it.', 'next', 'repeat', 'hide', 'reset'),
      resetTo: whole('Number with which a sequence begins anew.'),
      indexCrossReference: text('Shown in the place of the page, such as "See ships".'),
      indexPageRangeBookmark: name('Bookmark whose pages an indexEntry names.'),
      longCitation: text('Full form of a legal source; the first mark of it needs one.'),
      shortCitation: text('Short form, by which all marks of a source belong together.'),
      category: whole('Category of the source: 1 cases, 2 statutes, 3 others, 4 rules, 5 treatises …', 1, 16),
    },
  ),
  write('references', 'field.unlink', 'Turn a field into plain text.', { fieldId: name('Field.') }),
  write('references', 'field.update', 'Bring one field up to date.', { fieldId: name('Field.') }),
  write('references', 'field.delete', 'Delete a field.', { fieldId: name('Field.') }),
  write('references', 'reference.updateAll', 'Bring all references up to date.'),
  write(
    'references',
    'field.updateAll',
    'Bring all fields up to date.',
    {},
    {
      includeGeneratedLists: flag('Also tables of contents and the like.'),
    },
  ),
  write(
    'references',
    'toc.insert',
    'Insert a table of contents, or a list of captions.',
    {},
    { afterBlockId: name('Block after which it goes; the beginning of the document without it.'), ...tocOptions },
  ),
  write('references', 'toc.options', 'Change a table of contents.', { listId: name('Table of contents.') }, tocOptions),
  write(
    'references',
    'toc.update',
    'Bring a table of contents up to date. Without a screen, entries keep the page numbers that they had.',
    {
      listId: name('Table of contents; context.get lists them under references.generatedLists.'),
      mode: oneOf('What is renewed.', 'entire', 'pageNumbers'),
    },
  ),
  write(
    'references',
    'toc.delete',
    'Delete a table of contents.',
    { listId: name('Table of contents.') },
    { keepTitle },
  ),
  write('references', 'footnote.add', 'Add a footnote.', { at: position() }, { ...content, customMark }),
  write('references', 'footnote.edit', 'Change a footnote.', { footnoteId: name('Footnote.') }, content),
  write('references', 'footnote.delete', 'Delete a footnote.', { footnoteId: name('Footnote.') }),
  write('references', 'endnote.add', 'Add an endnote.', { at: position() }, { ...content, customMark }),
  write('references', 'endnote.edit', 'Change an endnote.', { endnoteId: name('Endnote.') }, content),
  write('references', 'endnote.delete', 'Delete an endnote.', { endnoteId: name('Endnote.') }),
  write('references', 'note.convert', 'Turn a footnote into an endnote, or the other way round.', {
    noteId: name('Note.'),
    to: oneOf('What it becomes.', 'footnote', 'endnote'),
  }),
  write(
    'references',
    'index.insert',
    'Insert an index of the words that index entries name.',
    {},
    { ...afterBlock, ...indexOptions },
  ),
  write('references', 'index.options', 'Change an index.', { listId: name('Index.') }, indexOptions),
  write('references', 'index.update', 'Bring an index up to date.', { listId: name('Index.') }),
  write('references', 'index.delete', 'Delete an index.', { listId: name('Index.') }, { keepTitle }),
  write(
    'references',
    'authorities.insert',
    'Insert a table of the legal sources that authorityEntry fields mark.',
    {},
    {
      ...afterBlock,
      category: whole('Only this category; all without it.', 0, 16),
      usePassim: flag('Says "passim" for a source on many pages.'),
      keepFormatting: flag('Keeps the format of the citations.'),
      tabLeader: oneOf('What leads to page numbers.', 'none', 'dot', 'hyphen', 'underscore'),
    },
  ),
  write('references', 'authorities.update', 'Bring a table of authorities up to date.', {
    listId: name('Table of authorities.'),
  }),
  write('citations', 'citation.source.upsert', 'Add or change a source of citations.', {
    source,
  }),
  write('citations', 'citation.source.delete', 'Delete a source.', { sourceId: name('Source.') }),
  write(
    'citations',
    'citation.style.set',
    'Choose how works are cited.',
    {
      styleId: oneOf('Style.', 'apa', 'chicago', 'gb7714', 'harvard', 'ieee', 'mla', 'turabian'),
    },
    { locale: languageTag },
  ),
  write('citations', 'citation.insert', 'Cite works.', { at: position(), cluster }),
  write('citations', 'citation.edit', 'Change what a citation names.', { fieldId: name('Citation.'), cluster }),
  write('citations', 'citation.delete', 'Delete a citation.', { fieldId: name('Citation.') }),
  write('citations', 'citation.updateAll', 'Write all citations anew, after a change of style or sources.'),
  write(
    'citations',
    'citation.link',
    'Turn written citations into ones that follow the sources: numbers such as "[1]" by map, or words by items.',
    {},
    {
      map: listOf(
        record({ number: whole('Number as written.'), sourceId: name('Source.') }, ['number', 'sourceId']),
        'Which source each number means.',
      ),
      items: listOf(record({ find, sourceIds: names('Sources.') }, ['find', 'sourceIds']), 'Single places.'),
      within,
    },
    alone,
  ),
  write(
    'citations',
    'bibliography.insert',
    'Insert the list of works.',
    { at: position('Paragraph after which it goes.') },
    { title: text('Heading.'), gallery: oneOf('What it lists.', 'bibliography', 'references', 'worksCited') },
  ),
  write(
    'citations',
    'bibliography.update',
    'Bring the lists of works up to date.',
    {},
    {},
    { without: { fieldId: 'All are brought up to date.' } },
  ),
]
