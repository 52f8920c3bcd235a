/*
 * Defines the commands for bookmarks, citations, cross-references, tables of contents, notes,
 * bibliographies, captions, indexes and tables of authorities. Many share the conditions in inBody
 * and add their own about what the document already holds, such as notes, sources or generated
 * lists. Several menus build their children by unpacking a group of commands in the order it was
 * written, so that order is part of the contract. Generated lists of the different kinds come from
 * one ref and are told apart by their kind.
 */
import type { BibliographyGallery } from '../citations/citations'
import type { DocxEditorController } from '../editor-context'
import {
  hasPanel,
  hasReferences,
  inText,
  isInBody,
  isInBodyOrNote,
  isLoaded,
  takesText,
  type WordCondition,
  wordCommands,
  type WordFacts,
} from './conditions'

/**
 * Shared by several groups below. Commands that need more spread inBody.can into their own list
 * and append to it.
 */
const inBody = { can: [isLoaded, takesText, isInBody], isUnlisted: true } as const

export const referenceCommands = wordCommands({
  'references.bookmarks': {
    text: 'docx.insert.bookmark',
    fullText: 'docx.commands.bookmarks',
    keywords: 'bookmark, anchor',
    icon: 'bookmark',
    can: [hasReferences],
    // The manager opens by setting a ref; void drops the assigned value so that the action returns
    // nothing.
    run: ({ bookmarkManagerOpen }) => void (bookmarkManagerOpen.value = true),
  },
  'references.citation': {
    text: 'docx.citation.several',
    fullText: 'docx.commands.citation',
    keywords: 'citation, csl, bibliography, reference',
    icon: 'quote',
    can: [hasReferences, takesText, isInBody, ({ canCite }) => canCite.value || 'docx.cannot.noSelection'],
    run: ({ openCitationBuilder }) => openCitationBuilder(),
  },
  'references.crossReference': {
    text: 'docx.references.crossReference',
    fullText: 'docx.commands.crossReference',
    icon: 'anchor',
    can: [hasReferences, takesText, isInBodyOrNote],
    // Cross-references are offered in notes as well as in the body, unlike citations, which ask
    // for isInBody and canCite.
    run: ({ openCrossReferenceDialog }) => openCrossReferenceDialog(),
  },
  'references.update': {
    text: 'docx.references.updateFields',
    fullText: 'docx.commands.update',
    keywords: 'fields, table of contents, index, update all',
    icon: 'reload',
    can: [isLoaded, takesText],
    run: inText(({ updateFields }) => updateFields()),
  },
})

/**
 * Filtered anew at each call, so lists that were added or removed since the last one are taken
 * into account.
 */
const contentsLists = ({ generatedLists }: DocxEditorController) =>
  generatedLists.value.filter(({ kind }) => kind === 'tableOfContents')
/** That of the caret, or the first. */
const contentsAtHand = (editor: DocxEditorController) =>
  contentsLists(editor).find(({ id }) => id === editor.activeGeneratedList.value?.id) ?? contentsLists(editor)[0]
/**
 * Holds for a generated list of any kind, whereas hasContents below wants a table of contents.
 */
const hasLists: WordCondition = ({ generatedLists }) => generatedLists.value.length > 0 || 'docx.cannot.noLists'
const hasContents: WordCondition = (editor) => contentsLists(editor).length > 0 || 'docx.cannot.noLists'

/**
 * The same key serves as the label of the command and, translated, as the title passed to the
 * insertion.
 */
const contents = (text: 'headingContents' | 'defaultTitle'): WordFacts => ({
  text: `docx.toc.${text}`,
  run: inText((editor) => editor.insertTableOfContents(editor.tr(`docx.toc.${text}`))),
})
/**
 * The menu below unpacks these six by position, so keep the order in step with it. Removal reads
 * the id of the contents at hand without a test, and relies on hasContents for there being one.
 */
const contentsChoices = wordCommands(
  {
    'references.contentsOfHeadings': contents('headingContents'),
    'references.contentsWithTitle': contents('defaultTitle'),
    'references.manualContents': {
      text: 'docx.toc.manual',
      run: inText((editor) => editor.insertTableOfContents(editor.tr('docx.toc.headingContents'), true)),
    },
    'references.contentsOptions': {
      // The label depends on the document: options if there is a table of contents already, a
      // custom one if not.
      text: (editor) => editor.tr(contentsLists(editor).length > 0 ? 'docx.toc.options' : 'docx.toc.custom'),
      icon: 'table-of-contents',
      // Without any table of contents this hands over undefined, the same case in which the label
      // speaks of a custom one.
      run: (editor) => editor.openContentsDialog(contentsAtHand(editor)),
    },
    'references.contentsEntry': {
      text: 'docx.tocEntry.title',
      icon: 'tag',
      run: ({ openContentsEntry }) => openContentsEntry(),
    },
    'references.removeContents': {
      text: 'docx.toc.remove',
      isDanger: true,
      can: [...inBody.can, hasContents],
      run: inText((editor) => editor.removeGeneratedList(contentsAtHand(editor)!.id)),
    },
  },
  inBody,
)
export const contentsCommands = {
  ...contentsChoices,
  ...wordCommands(
    {
      'references.contents': {
        text: 'docx.references.tableOfContents',
        icon: 'table-of-contents',
        children() {
          // Takes the commands by position, not by name. One inserted in the middle of
          // contentsChoices would shift the rest into wrong sections, and a seventh at the end
          // would not show up here.
          const [ofHeadings, withTitle, manual, options, entry, remove] = Object.values(contentsChoices)
          return [[ofHeadings, withTitle, manual], [options, entry], [remove]]
        },
      },
      'references.updateLists': {
        text: 'docx.toc.updateTables',
        icon: 'table-of-contents',
        can: [...inBody.can, hasLists],
        // Covers generated lists of all kinds, so hasLists is asked and not hasContents.
        run: ({ openListUpdate }) => openListUpdate(),
      },
    },
    inBody,
  ),
}

const note = (kind: 'footnote' | 'endnote'): WordFacts => ({
  text: `docx.references.${kind}`,
  icon: kind,
  run: ({ insertNote }) => insertNote(kind),
})
/**
 * Refers to hasNotes, which is declared further down. That works because the calls in noteSteps
 * come after the declaration; moved above it, they would throw while the module loads.
 */
const noteStep = (kind: 'footnote' | 'endnote', direction: 'next' | 'previous'): WordFacts => ({
  text: `docx.notes.${kind}:${direction}`,
  can: [hasNotes],
  run: ({ goToNote }) => goToNote(kind, direction),
})
/**
 * Footnotes and endnotes count together: with two footnotes and no endnote, the steps to endnotes
 * are offered too.
 */
const hasNotes: WordCondition = ({ snapshot }) => {
  const { footnotes, endnotes } = snapshot.value.document
  return footnotes.length + endnotes.length > 0 || 'docx.cannot.noNotes'
}
const noteSteps = wordCommands(
  {
    'references.nextFootnote': noteStep('footnote', 'next'),
    'references.previousFootnote': noteStep('footnote', 'previous'),
    'references.nextEndnote': noteStep('endnote', 'next'),
    'references.previousEndnote': noteStep('endnote', 'previous'),
  },
  { isUnlisted: true },
)
/**
 * Steps between notes stay outside the inBody group, so they carry only hasNotes as a condition
 * and don't ask for a place that takes text.
 */
export const noteCommands = {
  ...noteSteps,
  ...wordCommands(
    {
      'references.footnote': note('footnote'),
      'references.endnote': note('endnote'),
      'references.noteSteps': {
        text: 'docx.notes.next',
        icon: 'arrow-down',
        can: [hasNotes],
        children() {
          // The first two are the footnote steps and the rest parameter collects the endnote
          // steps, giving two sections of two.
          const [nextFootnote, previousFootnote, ...endnotes] = Object.values(noteSteps)
          return [[nextFootnote, previousFootnote], endnotes]
        },
      },
      'references.notes': {
        text: 'docx.notes.show',
        icon: 'notes',
        can: [hasPanel('notes')],
        run: ({ showNotes }) => showNotes(),
      },
      'references.noteSettings': {
        text: 'docx.notes.title',
        run: ({ openNoteDialog }) => openNoteDialog(),
      },
    },
    inBody,
  ),
}

const hasSources: WordCondition = ({ citationSources }) => citationSources.value.length > 0 || 'docx.cannot.noSources'
/**
 * Counts the citations that can be converted, not all citations in the document.
 */
const hasCitations: WordCondition = ({ convertibleCitations }) =>
  convertibleCitations.value > 0 || 'docx.cannot.noCitations'
/**
 * With a gallery the label key is built from its name: 'worksCited' gives
 * 'docx.references.worksCitedTitle'. Without one it is the plain insertion. Its own conditions ask
 * for sources, not for citations.
 */
const bibliography = (gallery?: BibliographyGallery): WordFacts => ({
  text: gallery ? `docx.references.${gallery}Title` : 'docx.references.insertBibliography',
  can: [...inBody.can, hasSources],
  run: inText((editor) => editor.insertBibliography(gallery)),
})
async function citationsToText(editor: DocxEditorController) {
  const { tr, dialogs, convertibleCitations } = editor
  // The question names the number of citations at the moment it opens. A refusal ends the command
  // before anything is changed.
  const isWanted = await dialogs.confirm(tr('docx.citation.toTextDescription', { count: convertibleCitations.value }), {
    title: tr('docx.citation.toText'),
    confirmLabel: tr('docx.citation.convert'),
  })
  if (!isWanted) return
  editor.convertCitationsToText()
  // Comes after the conversion, to bring the focus back to the document once the dialog has been
  // answered.
  editor.focusDocument()
}
/**
 * The conditions with hasCitations are meant for updating and converting; the four insertions
 * above them bring their own. The menu below unpacks the six in this order.
 */
const bibliographyChoices = wordCommands(
  {
    'references.bibliographyTitled': bibliography('bibliography'),
    'references.referencesTitled': bibliography('references'),
    'references.worksCitedTitled': bibliography('worksCited'),
    'references.plainBibliography': bibliography(),
    'references.updateCitations': {
      text: 'docx.references.updateCitations',
      icon: 'reload',
      run: inText(({ updateCitations }) => updateCitations()),
    },
    'references.citationsToText': { text: 'docx.citation.toText', icon: 'text', run: citationsToText },
  },
  { can: [...inBody.can, hasCitations], isUnlisted: true },
)
export const citationCommands = {
  ...bibliographyChoices,
  ...wordCommands(
    {
      'references.newSource': {
        text: 'docx.source.new',
        icon: 'plus',
        // No existing source is passed, hence the undefined; the option cites is set for this way
        // of opening the dialog.
        run: ({ openSourceDialog }) => openSourceDialog(undefined, { cites: true }),
      },
      'references.placeholder': { text: 'docx.source.placeholder', run: ({ citePlaceholder }) => citePlaceholder() },
      'references.bibliography': {
        text: 'docx.references.bibliography',
        icon: 'bibliography',
        children() {
          const [titled, references, worksCited, plain, update, toText] = Object.values(bibliographyChoices)
          // Sections of the menu: titled galleries first, then the plain list with the update, and
          // the conversion to text on its own.
          return [[titled, references, worksCited], [plain, update], [toText]]
        },
      },
      'references.sources': {
        text: 'docx.sources.manage',
        icon: 'notes',
        can: [],
        // The empty list of conditions is deliberate in effect: managing sources asks for none of
        // what inBody demands.
        run: ({ openSourceManager }) => openSourceManager(),
      },
    },
    inBody,
  ),
}

/**
 * Used twice for the update: to see whether there is a table of authorities and to pass those
 * tables on, so that lists of other kinds are left out.
 */
const authorityTables = ({ generatedLists }: DocxEditorController) =>
  generatedLists.value.filter(({ kind }) => kind === 'tableOfAuthorities')
const authorityChoices = wordCommands(
  {
    'references.markAuthority': {
      text: 'docx.authorities.mark',
      icon: 'tag',
      run: ({ openAuthorityDialog }) => openAuthorityDialog(),
    },
    'references.insertAuthorities': {
      text: 'docx.authorities.insert',
      icon: 'sort',
      // Opens through a ref, as with the bookmark manager, and returns nothing.
      run: ({ authorityTableOpen }) => void (authorityTableOpen.value = true),
    },
    'references.updateAuthorities': {
      text: 'docx.authorities.update',
      icon: 'reload',
      can: [...inBody.can, (editor) => authorityTables(editor).length > 0 || 'docx.cannot.noLists'],
      run: inText((editor) => editor.updateGeneratedLists(authorityTables(editor))),
    },
  },
  inBody,
)
/** Captions, the index and the table of authorities. */
export const indexCommands = {
  ...authorityChoices,
  ...wordCommands(
    {
      'references.caption': {
        text: 'docx.references.insertCaption',
        icon: 'caption',
        run: ({ openCaptionDialog }) => openCaptionDialog(),
      },
      'references.indexEntry': {
        text: 'docx.index.markEntry',
        icon: 'tag',
        run: ({ openIndexEntry }) => openIndexEntry(),
      },
      'references.index': {
        text: 'docx.index.insert',
        icon: 'sort',
        // Passes the first index found in the document, or undefined if there is none.
        run: ({ generatedLists, openIndexDialog }) =>
          openIndexDialog(generatedLists.value.find(({ kind }) => kind === 'index')),
      },
      'references.authorities': {
        text: 'docx.authorities.title',
        icon: 'quote',
        // One section with all the authority commands, so a command added to that group appears in
        // the menu without a change here.
        children: () => [Object.values(authorityChoices)],
      },
    },
    inBody,
  ),
}
