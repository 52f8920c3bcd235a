/*
 * Writes the text of a built-in SmartArt quick style from a small table. A row gives the theme
 * indexes for lines, fills and effects, and optionally a depth and a camera; the function spreads
 * that row over all style labels, with exceptions for text and line labels. Nothing is cached, so
 * each call builds the text anew.
 */
import { attributeText, declaredPrefixes } from '@/ooxml'
import { DRAWINGML_SMARTART_QUICK_STYLES } from './color-catalog'
import { DIAGRAM_STYLE_LABELS } from './color-xml'
import { BUILT_IN_DIAGRAMS } from './layout-catalog'

/** Which of the theme's lines, fills and effects a style uses; how deep its shapes are, and from where they are seen. */
type Row = readonly [line: number, fill: number, effect: number, depth?: string, camera?: string]

/**
 * A key here must also be an id in the quick style list, because the name is looked up there
 * without a check. Rows that leave out depth or camera get a flat shape seen from the front.
 */
const ROWS: Readonly<Record<string, Row>> = {
  simple1: [2, 1, 0],
  simple2: [3, 1, 1],
  simple3: [0, 2, 1],
  simple4: [0, 3, 2],
  simple5: [0, 3, 3],
  '3d1': [0, 1, 1, '<dgm:sp3d prstMaterial="plastic"><a:bevelT w="120900" h="88900"/></dgm:sp3d>'],
  '3d2': [0, 3, 1, '<dgm:sp3d prstMaterial="metal"><a:bevelT w="88900" h="31750" prst="angle"/></dgm:sp3d>'],
  '3d3': [0, 3, 2, '<dgm:sp3d prstMaterial="matte"><a:bevelT w="120650" h="38100" prst="relaxedInset"/></dgm:sp3d>'],
  '3d4': [0, 3, 3, '<dgm:sp3d prstMaterial="powder"><a:bevelT w="190500" h="38100"/></dgm:sp3d>'],
  '3d5': [0, 1, 0, '<dgm:sp3d extrusionH="381000" contourW="38100" prstMaterial="matte"/>', 'isometricOffAxis1Right'],
  '3d6': [0, 1, 1, '<dgm:sp3d extrusionH="12700" prstMaterial="plastic"/>', 'perspectiveRelaxedModerately'],
  '3d7': [0, 3, 1, '<dgm:sp3d extrusionH="190500" prstMaterial="metal"/>', 'perspectiveContrastingLeftFacing'],
  '3d8': [0, 3, 2, '<dgm:sp3d extrusionH="152250" prstMaterial="matte"/>', 'isometricTopUp'],
  '3d9': [0, 3, 3, '<dgm:sp3d extrusionH="190500" prstMaterial="powder"/>', 'perspectiveHeroicExtremeRightFacing'],
}

const NO_COLOR = '<a:scrgbClr r="0" g="0" b="0"/>'

/** The text of a built-in style as documents hold it; nothing for an id that there isn't. */
export function drawingmlOfficeSmartArtQuickStyleXml(id: string): string | undefined {
  const row = ROWS[id]
  if (!row) return undefined
  const [line, fill, effect, depth = '<dgm:sp3d/>', camera = 'orthographicFront'] = row
  const { name } = DRAWINGML_SMARTART_QUICK_STYLES.find((one) => one.id === id)!
  const scene = `<dgm:scene3d><a:camera prst="${camera}"/><a:lightRig rig="threePt" dir="t"/></dgm:scene3d>`
  const labels = DIAGRAM_STYLE_LABELS.map((label) => {
    const isText = label === 'revTx'
    // Matches anywhere in the label, so `parChTrans1D2` would count as a line and `parChTrans2D1`
    // would not.
    const isLine = /1D|callout/.test(label)
    const isNode = /^(?:node|lnNode|alignNode|asst)/.test(label)
    // Text wins over line, and line over the row: with `simple5` a node label gets 0, 3, 3, a line
    // label 1, 0, 0 and `revTx` 0, 0, 0.
    const [ownLine, ownFill, ownEffect] = isText ? [0, 0, 0] : isLine ? [1, 0, 0] : [line, fill, effect]
    const font = `<a:fontRef idx="minor">${isNode ? '<a:schemeClr val="lt1"/>' : ''}</a:fontRef>`
    // Text and lines stay flat even in the 3D styles, but they share the scene, so the camera
    // turns them together with the shapes.
    return (
      `<dgm:styleLbl name="${label}">${scene}${isText || isLine ? '<dgm:sp3d/>' : depth}<dgm:txPr/><dgm:style>` +
      `<a:lnRef idx="${ownLine}">${NO_COLOR}</a:lnRef><a:fillRef idx="${ownFill}">${NO_COLOR}</a:fillRef>` +
      `<a:effectRef idx="${ownEffect}">${NO_COLOR}</a:effectRef>${font}</dgm:style></dgm:styleLbl>`
    )
  })
  const isDeep = id.startsWith('3d')
  const version = id === '3d8' ? '2009/2' : '2005/8'
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>' +
    `<dgm:styleDef${declaredPrefixes('dgm a')} uniqueId="${BUILT_IN_DIAGRAMS}${version}/quickstyle/${id}">` +
    `<dgm:title val="${attributeText(name)}"/><dgm:desc val=""/>` +
    `<dgm:catLst><dgm:cat type="${isDeep ? '3D' : 'simple'}" pri="10000"/></dgm:catLst>${scene}${labels.join('')}</dgm:styleDef>`
  )
}
