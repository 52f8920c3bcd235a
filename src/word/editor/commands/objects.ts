/*
 * Defines the commands for selected pictures and drawings, for the elements inside a drawing, and
 * for equations and matrices. Small factories build commands that differ only in a side, mode,
 * angle or effect, and wordCommands gives each group its shared conditions. Some groups are also
 * kept as constants of their own, because a menu takes its children from them by position. The
 * selection refs of the controller are the state that the conditions and actions have in common.
 */
import type { IconName, TextIn } from '@/ui/base'
import { reversedConnector } from '../drawings/connectors'
import type { ArrangeMode } from '../drawings/element-editing'
import { objectSideCommands, type Side } from '../drawings/wraps'
import type { DocxEditorController } from '../editor-context'
import type { MatrixEdit } from '../equations/equations'
import { takesText, type WordCondition, wordCommands, type WordFacts } from './conditions'

/**
 * A selected picture goes before drawings; without one, the first selected drawing is enough.
 */
const isObject: WordCondition = ({ selectedPicture, selectedDrawings }) =>
  (selectedPicture.value ?? selectedDrawings.value[0]) !== undefined || 'docx.cannot.nothingSelected'
/**
 * Reads the single selectedDrawing, not the list. It refuses an empty selection too, which is why
 * isObject stands beside it.
 */
const isOneObject: WordCondition = ({ selectedPicture, selectedDrawing }) =>
  (selectedPicture.value ?? selectedDrawing.value) !== undefined || 'docx.cannot.severalObjects'

async function describeObject(editor: DocxEditorController): Promise<void> {
  const { tr, selectedPicture, selectedDrawing } = editor
  // The picture wins if both are set, and the same order decides below which of the two is
  // changed.
  const object = selectedPicture.value ?? selectedDrawing.value
  // Not every object has an altText field, hence the test with 'in'; without a text the prompt
  // starts empty.
  const altText = await editor.dialogs.prompt(tr('docx.picture.altTextHint'), {
    title: tr('docx.picture.altText'),
    value: (object && 'altText' in object && object.altText) || '',
    confirmLabel: tr('docx.dialog.apply'),
  })
  // Only a string counts as an answer. The empty string passes, so a user can clear the text,
  // which a plain truth test would prevent.
  if (typeof altText !== 'string') return
  if (selectedPicture.value) editor.formatSelectedPictures({ altText })
  else editor.formatSelectedDrawing({ altText })
}
const toSide = (side: Side, icon: IconName): WordFacts => ({
  text: `docx.drawing.align.${side}`,
  icon,
  // The commands are worked out from the selection at the time of the run. An empty result applies
  // no change at all.
  run(editor) {
    const commands = objectSideCommands(editor, side)
    if (commands.length > 0) editor.applyChanges(commands, { source: 'user' })
  },
})
/** What they do to one object they do to several. */
const forSeveral = wordCommands(
  {
    'arrange.objectLeft': toSide('left', 'position-left'),
    'arrange.objectCenter': toSide('center', 'position-center'),
    'arrange.objectRight': toSide('right', 'position-right'),
    'edit.deleteObject': {
      text: 'common.delete',
      icon: 'trash',
      run: ({ deleteSelectedObjects }) => deleteSelectedObjects(),
    },
  },
  { can: [takesText, isObject], isUnlisted: true },
)

/** For the picture, shape, chart or diagram that is selected. */
export const objectCommands = {
  ...forSeveral,
  ...wordCommands(
    {
      'edit.shapeText': { text: 'docx.drawing.text', icon: 'text', run: ({ editShapeText }) => editShapeText() },
      'edit.chartData': { text: 'docx.chart.data', icon: 'table-grid', run: ({ editShapeText }) => editShapeText() },
      'edit.altText': { text: 'docx.picture.altText', icon: 'accessibility', run: describeObject },
    },
    { can: [takesText, isObject, isOneObject], isUnlisted: true },
  ),
}

/**
 * Builds a condition for a minimum number of chosen elements. With a least of 2 and one element
 * chosen, the answer is 'docx.cannot.select2'. The type admits 1 to 3, which keeps the reason to
 * three text keys.
 */
const choosesElements =
  (least: 1 | 2 | 3): WordCondition =>
  ({ selectedDrawingElements }) =>
    selectedDrawingElements.value.length >= least || `docx.cannot.select${least}`
/**
 * One chosen element is enough by default; grouping and spacing ask for more in their own
 * conditions.
 */
const onElements = { can: [takesText, choosesElements(1)], isUnlisted: true } as const

/**
 * The mode serves both as the argument and as the end of the text key, so the type demands a mode
 * that has a text.
 */
const ordered = (mode: ArrangeMode & TextIn<'docx.drawing.arrange'>, icon: IconName): WordFacts => ({
  text: `docx.drawing.arrange.${mode}`,
  icon,
  run: ({ arrangeSelectedDrawingElements }) => arrangeSelectedDrawingElements(mode),
})
const aligned = (to: TextIn<'docx.drawing.align'>, icon: IconName): WordFacts => ({
  text: `docx.drawing.align.${to}`,
  icon,
  run: ({ alignSelectedDrawingElements }) => alignSelectedDrawingElements(to),
})
/**
 * Takes text, icon and action from aligned and asks for three elements: with two there is none in
 * between whose gap could be evened out.
 */
const spread = (to: 'distributeHorizontal' | 'distributeVertical', icon: IconName): WordFacts => ({
  ...aligned(to, icon),
  can: [takesText, choosesElements(3)],
})
/**
 * The sign of the angle picks text and icon: 90 turns right, -90 turns left.
 */
const turned = (degrees: 90 | -90): WordFacts => ({
  text: degrees > 0 ? 'docx.drawing.rotateRight' : 'docx.drawing.rotateLeft',
  icon: degrees > 0 ? 'rotate-right' : 'rotate-left',
  run: ({ rotateSelectedDrawingElements }) => rotateSelectedDrawingElements(degrees),
})
/**
 * The order of these entries matters, because 'arrange.elements' cuts them into menu sections by
 * position. A command added or moved here needs the slices there adjusted.
 */
const arrangements = wordCommands(
  {
    'arrange.bringToFront': ordered('bringToFront', 'bring-front'),
    'arrange.bringForward': ordered('bringForward', 'bring-forward'),
    'arrange.sendBackward': ordered('sendBackward', 'send-backward'),
    'arrange.sendToBack': ordered('sendToBack', 'send-back'),
    'arrange.alignLeft': aligned('left', 'position-left'),
    'arrange.alignCenter': aligned('center', 'position-center'),
    'arrange.alignRight': aligned('right', 'position-right'),
    'arrange.alignTop': aligned('top', 'align-top'),
    'arrange.alignMiddle': aligned('middle', 'align-middle'),
    'arrange.alignBottom': aligned('bottom', 'align-bottom'),
    'arrange.spaceAcross': spread('distributeHorizontal', 'distribute-horizontal'),
    'arrange.spaceDown': spread('distributeVertical', 'distribute-vertical'),
    'arrange.rotateRight': turned(90),
    'arrange.rotateLeft': turned(-90),
  },
  onElements,
)

/**
 * The name does three jobs: the end of the text key, the property read from the elements, and the
 * argument of the toggle.
 */
const effect = (name: 'fillGradient' | 'shadow' | 'glow', icon: IconName): WordFacts => ({
  text: `docx.drawing.effect.${name}`,
  icon,
  // Shows as on only if all chosen elements have the effect. The length is tested first because
  // every() is true for an empty list.
  isOn: ({ selectedDrawingElements: { value: chosen } }) => chosen.length > 0 && chosen.every((one) => one[name]),
  run: ({ toggleDrawingEffect }) => toggleDrawingEffect(name),
})
export const elementEffects = wordCommands(
  {
    'format.shapeGradient': effect('fillGradient', 'shape-gradient'),
    'format.shapeShadow': effect('shadow', 'shape-shadow'),
    'format.shapeGlow': effect('glow', 'shape-glow'),
  },
  onElements,
)

/** For the shapes inside a drawing. */
export const elementCommands = {
  ...arrangements,
  ...elementEffects,
  ...wordCommands(
    {
      'edit.drawingElements': {
        text: 'docx.drawing.editElements',
        icon: 'pane-shape',
        can: [takesText, isObject],
        isOn: ({ openDrawing }) => openDrawing.value !== undefined,
        // One command opens and closes: a drawing that is open for editing is closed, otherwise
        // the selected one is opened.
        run: ({ openDrawing, openDrawingElements, closeDrawingElements }) =>
          openDrawing.value ? closeDrawingElements() : openDrawingElements(),
      },
      'arrange.elements': {
        text: 'docx.picture.arrange',
        icon: 'bring-front',
        children() {
          const all = Object.values(arrangements)
          // Fourteen commands in four sections: 0 to 3 change the stacking order, 4 to 9 align, 10
          // and 11 space out, and the last two rotate.
          return [all.slice(0, 4), all.slice(4, 10), all.slice(10, 12), all.slice(12)]
        },
      },
      'arrange.group': {
        text: 'docx.drawing.group',
        icon: 'group',
        can: [takesText, choosesElements(2)],
        run: ({ groupSelectedDrawingElements }) => groupSelectedDrawingElements(),
      },
      'arrange.ungroup': {
        text: 'docx.drawing.ungroup',
        icon: 'ungroup',
        can: [
          takesText,
          ({ selectedDrawingElements }) =>
            selectedDrawingElements.value.some(({ groupId }) => groupId !== undefined) || 'docx.cannot.noGroup',
        ],
        // The condition above is met as soon as one chosen element has a groupId, so a mix of
        // grouped and single elements passes.
        run: ({ ungroupSelectedDrawingElements }) => ungroupSelectedDrawingElements(),
      },
      'arrange.swapEnds': {
        text: 'docx.drawing.swapEnds',
        icon: 'rotate-right',
        // Only connectors and lines have ends to swap; for other kinds the callback gives
        // undefined.
        run: ({ changeDrawingElements }) =>
          changeDrawingElements((one) =>
            one.kind === 'connector' || one.kind === 'line' ? reversedConnector(one) : undefined,
          ),
      },
    },
    onElements,
  ),
}

/**
 * Refuses only the level 'opaque'. With no equation selected the optional chain gives undefined
 * and the condition holds, so the commands also ask isEquation or isInMatrix.
 */
const isEditable: WordCondition = ({ selectedMath }) =>
  selectedMath.value?.compatibility?.level !== 'opaque' || 'docx.cannot.foreignEquation'
const matrix = (type: MatrixEdit, text: TextIn<'equation.matrix'>, icon: IconName): WordFacts => ({
  text: `equation.matrix.${text}`,
  icon,
  run: ({ editSelectedMatrix }) => editSelectedMatrix(type),
})
/** For the matrix with the caret. */
const isEquation: WordCondition = ({ selectedMath }) => !!selectedMath.value || 'docx.cannot.nothingSelected'
const isInMatrix: WordCondition = ({ selectedMatrixContext }) =>
  !!selectedMatrixContext.value || 'docx.cannot.nothingSelected'

/**
 * These conditions are shared by all four matrix commands: the place takes text, the equation is
 * not opaque, and there is a matrix context.
 */
export const matrixCommands = wordCommands(
  {
    'insert.matrixRow': matrix('matrix.insertRow', 'insertRow', 'row-add'),
    'insert.matrixColumn': matrix('matrix.insertColumn', 'insertColumn', 'column-add'),
    'edit.deleteMatrixRow': matrix('matrix.deleteRow', 'deleteRow', 'trash'),
    'edit.deleteMatrixColumn': matrix('matrix.deleteColumn', 'deleteColumn', 'trash'),
  },
  { can: [takesText, isEditable, isInMatrix], isUnlisted: true },
)
export const equationCommands = {
  ...matrixCommands,
  ...wordCommands(
    {
      'edit.equation': {
        text: 'equation.edit',
        icon: 'editor',
        can: [takesText, isEditable, isEquation],
        run: ({ openEquationDialog }) => openEquationDialog(),
      },
      'format.displayedEquation': {
        text: 'equation.display',
        icon: 'align-center',
        can: [takesText, isEquation],
        isOn: ({ selectedMath }) => selectedMath.value?.display === true,
        // A display that is false or undefined becomes true, and true becomes false.
        run: ({ selectedMath, setEquationDisplay }) => setEquationDisplay(selectedMath.value?.display !== true),
      },
      'view.linearEquations': {
        text: 'equation.linear',
        icon: 'text',
        isOn: ({ equationViewMode }) => equationViewMode.value === 'linear',
        // Switches between two views, and a mode other than 'linear' leads to 'linear'. The void
        // keeps the assigned value from being returned. This command names no conditions, as it
        // changes the view mode and not the document.
        run: ({ equationViewMode }) =>
          void (equationViewMode.value = equationViewMode.value === 'linear' ? 'professional' : 'linear'),
      },
    },
    { isUnlisted: true },
  ),
}
