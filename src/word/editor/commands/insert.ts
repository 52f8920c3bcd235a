/*
 * Defines the commands that put breaks, lines, text boxes, equations, links, headers and footers
 * into a document. Breaks and the horizontal line run through inText, while the others call the
 * controller directly. The shared options at the end ask for a loaded document, a place that takes
 * text and a caret in the body; link, header and footer bring their own conditions.
 */
import type { IconName } from '@/ui/base'
import { inText, isInBody, isLoaded, takesText, type WordCondition, wordCommands, type WordFacts } from './conditions'

/**
 * Gives true or the text key of the reason, the form in which the conditions here answer.
 */
const canLink: WordCondition = ({ canInsertLink }) => canInsertLink.value || 'docx.cannot.noLinkText'

/**
 * Header and footer differ only in kind and icon. Their conditions leave out isInBody, which the
 * shared ones have.
 */
const region = (kind: 'header' | 'footer', icon: IconName): WordFacts => ({
  text: `docx.insert.${kind}`,
  icon,
  keywords: 'page number',
  can: [isLoaded, takesText],
  run: ({ openHeaderFooter }) => openHeaderFooter(kind),
})

export const insertCommands = wordCommands(
  {
    'insert.pageBreak': {
      text: 'docx.insert.pageBreak',
      icon: 'page-break',
      keys: ['Ctrl+Enter'],
      run: inText((editor) => editor.insertBreak('page')),
    },
    'insert.columnBreak': {
      text: 'docx.insert.columnBreak',
      icon: 'text-columns-one',
      keys: ['Ctrl+Shift+Enter'],
      run: inText((editor) => editor.insertBreak('column')),
    },
    'insert.sectionBreak': {
      text: 'docx.insert.sectionBreak',
      icon: 'section-break',
      run: inText((editor) => editor.insertSectionBreak()),
    },
    'insert.horizontalLine': {
      text: 'docx.insert.horizontalLine',
      icon: 'horizontal-rule',
      run: inText((editor) => editor.insertHorizontalLine()),
    },
    'insert.textBox': {
      text: 'docx.drawing.shape.textBox',
      icon: 'text-box',
      run: ({ insertShape }) => insertShape('textBox'),
    },
    'insert.equation': {
      text: 'equation.title',
      icon: 'insert-function',
      run: ({ insertEmptyEquation }) => insertEmptyEquation(),
    },
    'insert.link': {
      text: 'docx.insert.link',
      icon: 'link-action',
      keys: ['Ctrl+K'],
      can: [isLoaded, takesText, canLink],
      // Link also leaves out isInBody and asks canLink instead.
      run: ({ openLinkDialog }) => openLinkDialog(),
    },
    'insert.header': region('header', 'text-align-top'),
    'insert.footer': region('footer', 'text-align-bottom'),
  },
  { can: [isLoaded, takesText, isInBody], isUnlisted: true },
)
