import { escapeXml10Attribute } from '@/ooxml'
import { DRAWINGML_DIAGRAM_NS, DRAWINGML_MAIN_NS } from '../model/diagram-xml'
import {
  DRAWINGML_SMARTART_CATALOG,
  type SmartArtCategory,
  type SmartArtLayoutCatalog,
  smartArtLayoutEntry,
} from './layout-catalog'

/** How a program that follows the definition places the items; each form is one of the standard's own algorithms. */
type Form = 'across' | 'down' | 'grid' | 'ring' | 'hub' | 'tree' | 'sideTree' | 'pyramid'

const FORMS: readonly (readonly [form: Form, families: string])[] = [
  [
    'across',
    'hList1 hList2 hList3 hList6 hList7 hList9 SquareAccentList hProcess7 lProcess2 pList2 arrow1 arrow5 arrow6 balance1 equation1 OpposingIdeas PlusandMinus ReverseList venn3 SubStepProcess PictureLineup TitlePictureLineup BubblePictureList',
  ],
  [
    'down',
    'vList2 vList3 vList4 vList5 vList6 list1 LinedList VerticalActionList VerticalAccentList VerticalCircleList VerticalCurvedList ' +
      'PictureAccentList PictureStrips AlternatingPictureBlocks AlternatingHexagons AlternatingPictureCircles chevron2 process2 process4 ' +
      'vProcess5 lProcess3 BlockDescendingList IncreasingArrowsProcess DescendingProcess StepDownProcess equation2 arrow3 arrow4 radial2 ' +
      'NumberedDotsVertical SmallDotsVertical target1 target2 target3 venn2 CircleArrowProcess AccentedPicture CircularPictureCallout',
  ],
  ['ring', 'gear1 venn1 HexagonCluster'],
  ['grid', 'process5 bProcess2 bProcess3 bProcess4 MeetTheTeamCard cycle4'],
  ['hub', 'radial1 radial3 radial4 radial5 radial6 RadialCluster CircleRelationship'],
  ['sideTree', 'hierarchy2 hierarchy5 HorizontalOrganizationChart HorizontalMultiLevelHierarchy'],
  ['pyramid', 'pyramid1 pyramid3'],
]

const BY_CATEGORY: Readonly<Record<SmartArtCategory, Form>> = {
  list: 'grid',
  process: 'across',
  cycle: 'ring',
  hierarchy: 'tree',
  relationship: 'grid',
  matrix: 'grid',
  pyramid: 'down',
  picture: 'grid',
  timeline: 'across',
  meettheteam: 'across',
  textcard: 'across',
}

const formOf = ({ familyId, categories }: SmartArtLayoutCatalog) =>
  FORMS.find(([, families]) => families.split(' ').includes(familyId))?.[0] ?? BY_CATEGORY[categories[0]!.category]

const SHAPES: Readonly<Record<string, string>> = {
  default: 'rect',
  bProcess3: 'rect',
  chevron1: 'chevron',
  hChevron3: 'chevron',
  equation1: 'ellipse',
  equation2: 'ellipse',
  cycle2: 'ellipse',
  bProcess2: 'ellipse',
  venn1: 'ellipse',
  venn2: 'ellipse',
  venn3: 'ellipse',
  radial1: 'ellipse',
  radial3: 'ellipse',
  radial5: 'ellipse',
  radial6: 'ellipse',
  HexagonCluster: 'hexagon',
  AlternatingHexagons: 'hexagon',
}

const shape = (type?: string) => `<dgm:shape${type ? ` type="${type}"` : ''}><dgm:adjLst/></dgm:shape>`
const parameters = (values: Readonly<Record<string, string>>) =>
  Object.entries(values)
    .map(([type, value]) => `<dgm:param type="${type}" val="${value}"/>`)
    .join('')
const algorithm = (type: string, values: Readonly<Record<string, string>> = {}) =>
  `<dgm:alg type="${type}">${parameters(values)}</dgm:alg>`
const constraints = (...all: readonly string[]) =>
  `<dgm:constrLst>${all.map((one) => `<dgm:constr ${one}/>`).join('')}</dgm:constrLst>`

/** Text shrinks until it fits. */
const TEXT_RULE = '<dgm:ruleLst><dgm:rule type="primFontSz" val="5" fact="NaN" max="NaN"/></dgm:ruleLst>'

const textNode = (name: string, preset: string, styleLabel = 'node1', axis = 'desOrSelf') =>
  `<dgm:layoutNode name="${name}" styleLbl="${styleLabel}"><dgm:varLst><dgm:bulletEnabled val="1"/></dgm:varLst>${algorithm('tx')}` +
  `${shape(preset)}<dgm:presOf axis="${axis}" ptType="node"/>` +
  constraints('type="tMarg" refType="primFontSz" fact="0.3"', 'type="bMarg" refType="primFontSz" fact="0.3"') +
  `${TEXT_RULE}</dgm:layoutNode>`

const SPACE = `<dgm:layoutNode name="sibTrans">${algorithm('sp')}${shape()}<dgm:presOf/><dgm:constrLst/><dgm:ruleLst/></dgm:layoutNode>`

const eachItem = (content: string, between = SPACE) =>
  `<dgm:forEach name="items" axis="ch" ptType="node">${content}` +
  `<dgm:forEach name="spaces" axis="followSib" ptType="sibTrans" cnt="1">${between}</dgm:forEach></dgm:forEach>`

const root = (values: string, sizes: readonly string[], content: string, variables = '<dgm:dir/>') =>
  `<dgm:layoutNode name="diagram"><dgm:varLst>${variables}<dgm:resizeHandles val="exact"/></dgm:varLst>${values}${shape()}` +
  `<dgm:presOf/>${constraints(...sizes)}<dgm:ruleLst/>${content}</dgm:layoutNode>`

/** All items are equally large, and so are their texts. */
const equal = (ratio: number, gap: number, isDown = false) => [
  isDown ? 'type="h" for="ch" ptType="node" refType="h"' : 'type="w" for="ch" ptType="node" refType="w"',
  isDown
    ? `type="w" for="ch" ptType="node" refType="h" refFor="ch" refPtType="node" fact="${ratio}"`
    : `type="h" for="ch" ptType="node" refType="w" refFor="ch" refPtType="node" fact="${1 / ratio}"`,
  `type="${isDown ? 'h' : 'w'}" for="ch" ptType="sibTrans" refType="${isDown ? 'h' : 'w'}" refFor="ch" refPtType="node" fact="${gap}"`,
  'type="primFontSz" for="ch" ptType="node" op="equ" val="65"',
]

function treeNodes(isSideways: boolean): string {
  const children = algorithm('hierChild', isSideways ? { linDir: 'fromT', chAlign: 'l' } : {})
  const box = (level: number) =>
    textNode(`box${level}`, 'rect', level === 0 ? 'node0' : `node${Math.min(4, level + 1)}`, 'self')
  const level = (depth: number): string =>
    `<dgm:forEach name="level${depth}" axis="ch" ptType="node"><dgm:layoutNode name="branch${depth}">` +
    `${algorithm('hierRoot', isSideways ? { hierAlign: 'lCtrCh' } : {})}${shape()}<dgm:presOf/><dgm:constrLst/><dgm:ruleLst/>${box(depth)}` +
    `<dgm:layoutNode name="children${depth}">${children}${shape()}<dgm:presOf/><dgm:constrLst/><dgm:ruleLst/>` +
    `${depth < 5 ? level(depth + 1) : ''}</dgm:layoutNode></dgm:layoutNode></dgm:forEach>`
  return level(0)
}

function layoutNodes(entry: SmartArtLayoutCatalog): string {
  const { familyId } = entry
  const preset = SHAPES[familyId] ?? 'roundRect'
  const item = textNode('node', preset)
  const overlaps = /^(?:venn|chevron|hChevron)/.test(familyId)
  const round = preset === 'ellipse' || preset === 'hexagon'
  const ratio = round ? 1 : preset === 'chevron' ? 2.5 : 5 / 3
  switch (formOf(entry)) {
    case 'across':
      return root(algorithm('lin'), equal(ratio, overlaps ? -0.1 : 0.2), eachItem(item))
    case 'down':
      return root(algorithm('lin', { linDir: 'fromT' }), equal(round ? 1 : 4, 0.15, true), eachItem(item))
    case 'grid':
      return root(
        algorithm('snake', { grDir: 'tL', flowDir: 'row', contDir: 'sameDir', off: 'ctr' }),
        equal(ratio, 0.1),
        eachItem(item),
      )
    case 'ring':
      return root(
        algorithm('cycle', { stAng: '0', spanAng: '360' }),
        [...equal(ratio, overlaps ? -0.1 : 0.5), 'type="sibSp" refType="w" refFor="ch" refPtType="node" fact="0.3"'],
        eachItem(item),
      )
    case 'hub': {
      const spokes = `<dgm:forEach name="hub" axis="ch" ptType="node" cnt="1">${textNode('centre', 'ellipse', 'node0', 'self')}<dgm:forEach name="spokes" axis="ch" ptType="node">${textNode('node', preset)}</dgm:forEach></dgm:forEach>`
      return root(
        algorithm('cycle', { stAng: '0', spanAng: '360', ctrShpMap: 'fNode' }),
        [
          'type="w" for="ch" forName="centre" refType="w"',
          'type="w" for="ch" forName="node" refType="w" refFor="ch" refForName="centre"',
          'type="sp" refType="w" refFor="ch" refForName="centre" fact="0.2"',
          'type="primFontSz" for="des" ptType="node" op="equ" val="65"',
        ],
        spokes,
      )
    }
    case 'tree':
    case 'sideTree': {
      const isSideways = formOf(entry) === 'sideTree'
      const sizes = [0, 1, 2, 3, 4, 5].flatMap((depth) => [
        `type="w" for="des" forName="box${depth}" refType="w"`,
        `type="h" for="des" forName="box${depth}" refType="w" refFor="des" refForName="box${depth}" fact="0.5"`,
      ])
      const spaces = [
        'type="sp" for="des" refType="h" refFor="des" refForName="box0" fact="0.4"',
        'type="sibSp" refType="w" refFor="des" refForName="box0" fact="0.1"',
        'type="primFontSz" for="des" ptType="node" op="equ" val="65"',
      ]
      const variables =
        familyId === 'orgChart1'
          ? '<dgm:orgChart val="1"/><dgm:chPref val="1"/><dgm:dir/>'
          : '<dgm:chPref val="1"/><dgm:dir/>'
      return root(
        algorithm('hierChild', isSideways ? { linDir: 'fromT' } : { linDir: 'fromL' }),
        [...sizes, ...spaces],
        treeNodes(isSideways),
        variables,
      )
    }
    case 'pyramid': {
      const isInverted = familyId === 'pyramid3'
      const levels = eachItem(
        `<dgm:layoutNode name="level">${algorithm('composite')}${shape()}<dgm:presOf/>${constraints('type="w" for="ch" forName="levelTx" refType="w"', 'type="h" for="ch" forName="levelTx" refType="h"')}<dgm:ruleLst/>${textNode('levelTx', isInverted ? 'flowChartMerge' : 'trapezoid')}</dgm:layoutNode>`,
      )
      return root(
        algorithm('pyra', { linDir: isInverted ? 'fromT' : 'fromB', txDir: 'fromT' }),
        ['type="primFontSz" for="des" forName="levelTx" op="equ" val="65"'],
        levels,
      )
    }
  }
}

/** A few empty points, which programs show as a preview. */
const SAMPLE =
  '<dgm:dataModel><dgm:ptLst><dgm:pt modelId="0" type="doc"/><dgm:pt modelId="1"/><dgm:pt modelId="2"/></dgm:ptLst>' +
  '<dgm:cxnLst><dgm:cxn modelId="3" srcId="0" destId="1" srcOrd="0" destOrd="0"/><dgm:cxn modelId="4" srcId="0" destId="2" srcOrd="1" destOrd="0"/></dgm:cxnLst>' +
  '<dgm:bg/><dgm:whole/></dgm:dataModel>'

const texts = new Map<string, string>()

/** The text of a built-in layout as documents hold it, by its family or whole name; nothing where there is none. */
export function drawingmlOfficeSmartArtLayoutXml(id: string | undefined): string | undefined {
  const entry = smartArtLayoutEntry(id)
  if (!entry) return undefined
  const known = texts.get(entry.familyId)
  if (known) return known
  const categories = entry.categories.map(({ category, priority }) => `<dgm:cat type="${category}" pri="${priority}"/>`)
  const text =
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>' +
    `<dgm:layoutDef xmlns:dgm="${DRAWINGML_DIAGRAM_NS}" xmlns:a="${DRAWINGML_MAIN_NS}" uniqueId="${entry.uniqueId}">` +
    `<dgm:title val="${escapeXml10Attribute(entry.name)}"/><dgm:desc val=""/><dgm:catLst>${categories.join('')}</dgm:catLst>` +
    `<dgm:sampData useDef="1">${SAMPLE}</dgm:sampData><dgm:styleData>${SAMPLE}</dgm:styleData><dgm:clrData>${SAMPLE}</dgm:clrData>` +
    `${layoutNodes(entry)}</dgm:layoutDef>`
  texts.set(entry.familyId, text)
  return text
}

export const drawingmlSmartArtLayoutIds = DRAWINGML_SMARTART_CATALOG.map(({ familyId }) => familyId)
