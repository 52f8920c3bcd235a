/**
 * Holds, for element names of Office and Visio parts, the order in which their child elements have
 * to stand, as arrays where an earlier position means an earlier place. Everything is built once
 * when the module loads: each string of names separated by white space is trimmed and split, so
 * `Shapes Connects` becomes two entries with `Shapes` at 0. Constants used by several elements
 * come first, because the table reads them while it is being built. Keys and entries carry no
 * namespace prefix, and a name without a key gives undefined, which callers have to handle.
 * Nothing is changed after loading.
 */
const list = (names: string): readonly string[] => names.trim().split(/\s+/)

/**
 * Kept as text, not as a list, because it is spliced into longer strings before they are split. An
 * array here would be joined with commas inside the template and come out as one long name. The
 * place of the splice matters: in `spPr` the fills take positions 3 to 8, after `xfrm custGeom
 * prstGeom`, while in a line they take 0 to 5. DrawingML lets an element have one fill at most, so
 * what counts is where the group stands among its neighbours.
 */
const FILLS = 'noFill solidFill gradFill blipFill pattFill grpFill'
/**
 * One array serves `ln`, the table cell borders `lnL`, `lnR`, `lnT` and `lnB`, and the underline
 * `uLn`, so an edit here reaches all six keys. The fill comes first, then the dash, the join
 * (`round`, `bevel` or `miter`) and the line ends. For example, `solidFill` is at 1, `prstDash` at
 * 6 and `tailEnd` at 12, so a dash added to a line that has a fill and an arrow belongs between
 * them.
 */
const LINE = list(`${FILLS} prstDash custDash round bevel miter headEnd tailEnd extLst`)
/**
 * Shared by `rPr`, `endParaRPr` and `defRPr`. Here `ln` stands before the fills, whereas `spPr`
 * has it after them, so the two orders can't be merged into one. With `ln` at 0, `solidFill` at 2
 * and `latin` at 14, a text colour goes after the outline and before the font. The fonts keep the
 * order `latin ea cs sym`, and the links follow them.
 */
const RUN = list(
  `ln ${FILLS} effectLst effectDag highlight uLnTx uLn uFillTx uFill latin ea cs sym hlinkClick hlinkMouseOver rtl extLst`,
)
/**
 * Spacing comes first, then the bullet's colour, size, font and kind, in that order, then tabs and
 * default run properties. Names that exclude one another stand side by side, such as `buNone
 * buAutoNum buChar buBlip`. A bullet's `buFont` is at 9 and its `buChar` at 12, so the font has to
 * be written before the character that it applies to.
 */
const PARAGRAPH = list(
  'lnSpc spcBef spcAft buClrTx buClr buSzTx buSzPct buSzPts buFontTx buFont buNone buAutoNum buChar buBlip tabLst defRPr extLst',
)
/**
 * A merged order for `sp`, `pic` and `cxnSp`: an element has only some of these children, and the
 * names that it lacks don't disturb the order of the others. A picture uses `nvPicPr`, `blipFill`,
 * `spPr`, at 1, 5 and 6; a shape uses `nvSpPr`, `spPr`, `style`, `txBody`, at 0, 6, 8 and 9. A
 * name added here must therefore suit all three. The `ser` entry merges the series of different
 * chart types in the same way.
 */
const SHAPE = list(
  'nvSpPr nvPicPr nvCxnSpPr nvGraphicFramePr nvGrpSpPr blipFill spPr grpSpPr style txBody xfrm graphic extLst',
)

/**
 * Serves `DocumentSheet`, `PageSheet` and `Shape`, which share one sequence although not each of
 * them holds every child. Cells come before sections, and `Shapes`, the nested shapes of a group,
 * comes last, at 8. What stands inside a `Section` or a `Row` has entries of its own in the table.
 */
const SHEET = list('Cell Trigger Section Text Data1 Data2 Data3 ForeignData Shapes')

/** In which order the schema wants the children of an element, by local names. */
export const SCHEMA_ORDER: Readonly<Record<string, readonly string[] | undefined>> = {
  PageContents: list('Shapes Connects'),
  VisioDocument: list('DocumentSettings Colors FaceNames StyleSheets DocumentSheet EventList HeaderFooterSheet'),
  Page: list('PageSheet Rel'),
  Comments: list('AuthorList CommentList'),
  DocumentSheet: SHEET,
  PageSheet: SHEET,
  Shape: SHEET,
  Section: list('Cell Trigger Row'),
  Row: list('Cell Trigger'),
  numbering: list('numPicBullet abstractNum num numIdMacAtCleanup'),
  styles: list('docDefaults latentStyles style'),
  settings: list(
    'writeProtection view zoom removePersonalInformation removeDateAndTime doNotDisplayPageBoundaries displayBackgroundShape printPostScriptOverText printFractionalCharacterWidth printFormsData embedTrueTypeFonts embedSystemFonts saveSubsetFonts saveFormsData mirrorMargins alignBordersAndEdges bordersDoNotSurroundHeader bordersDoNotSurroundFooter gutterAtTop hideSpellingErrors hideGrammaticalErrors activeWritingStyle proofState formsDesign attachedTemplate linkStyles stylePaneFormatFilter stylePaneSortMethod documentType mailMerge revisionView trackRevisions doNotTrackMoves doNotTrackFormatting documentProtection autoFormatOverride styleLockTheme styleLockQFSet defaultTabStop autoHyphenation consecutiveHyphenLimit hyphenationZone doNotHyphenateCaps showEnvelope summaryLength clickAndTypeStyle defaultTableStyle evenAndOddHeaders bookFoldRevPrinting bookFoldPrinting bookFoldPrintingSheets drawingGridHorizontalSpacing drawingGridVerticalSpacing displayHorizontalDrawingGridEvery displayVerticalDrawingGridEvery doNotUseMarginsForDrawingGridOrigin drawingGridHorizontalOrigin drawingGridVerticalOrigin doNotShadeFormData noPunctuationKerning characterSpacingControl printTwoOnOne strictFirstAndLastChars noLineBreaksAfter noLineBreaksBefore savePreviewPicture doNotValidateAgainstSchema saveInvalidXml ignoreMixedContent alwaysShowPlaceholderText doNotDemarcateInvalidXml saveXmlDataOnly useXSLTWhenSaving saveThroughXslt showXMLTags alwaysMergeEmptyNamespace updateFields hdrShapeDefaults footnotePr endnotePr compat docVars rsids mathPr attachedSchema themeFontLang clrSchemeMapping',
  ),
  spPr: list(`xfrm custGeom prstGeom ${FILLS} ln effectLst effectDag scene3d sp3d extLst`),
  grpSpPr: list(`xfrm ${FILLS} effectLst effectDag scene3d extLst`),
  ln: LINE,
  lnL: LINE,
  lnR: LINE,
  lnT: LINE,
  lnB: LINE,
  uLn: LINE,
  rPr: RUN,
  endParaRPr: RUN,
  defRPr: RUN,
  pPr: PARAGRAPH,
  p: list('pPr r br fld m AlternateContent endParaRPr'),
  bodyPr: list('prstTxWarp noAutofit normAutofit spAutoFit scene3d sp3d flatTx extLst'),
  txBody: list('bodyPr lstStyle p'),
  tcPr: list(`lnL lnR lnT lnB lnTlToBr lnBlToTr cell3D ${FILLS} headers extLst`),
  tc: list('txBody tcPr extLst'),
  tblPr: list(`${FILLS} effectLst effectDag tableStyle tableStyleId extLst`),
  sp: SHAPE,
  pic: SHAPE,
  cxnSp: SHAPE,
  cNvPr: list('hlinkClick hlinkHover extLst'),
  nvPr: list('ph audioCd wavAudioFile audioFile videoFile quickTimeFile custDataLst extLst'),
  cNvCxnSpPr: list('cxnSpLocks stCxn endCxn extLst'),
  blipFill: list('blip srcRect tile stretch'),
  blip: list(
    'alphaBiLevel alphaCeiling alphaFloor alphaInv alphaMod alphaModFix alphaRepl biLevel blur clrChange clrRepl duotone fillOverlay grayscl hsl lum tint extLst',
  ),
  effectLst: list('blur fillOverlay glow innerShdw outerShdw prstShdw reflection softEdge'),
  sld: list('cSld clrMapOvr transition timing extLst'),
  sldLayout: list('cSld clrMapOvr transition timing hf extLst'),
  sldMaster: list('cSld clrMap sldLayoutIdLst transition timing hf txStyles extLst'),
  cSld: list('bg spTree custDataLst controls extLst'),
  notes: list('cSld clrMapOvr extLst'),
  presentation: list(
    'sldMasterIdLst notesMasterIdLst handoutMasterIdLst sldIdLst sldSz notesSz smartTags embeddedFontLst custShowLst photoAlbum custDataLst kinsoku defaultTextStyle modifyVerifier extLst',
  ),
  presentationPr: list('htmlPubPr webPr prnPr showPr clrMru extLst'),
  viewPr: list('normalViewPr slideViewPr outlineViewPr notesTextViewPr sorterViewPr notesViewPr gridSpacing extLst'),
  timing: list('tnLst bldLst extLst'),
  dataModel: list('ptLst cxnLst bg whole extLst'),
  pt: list('prSet spPr t extLst'),
  prSet: list('presLayoutVars style'),
  presLayoutVars: list('orgChart chMax chPref bulletEnabled dir hierBranch animOne animLvl resizeHandles'),
  cTn: list('stCondLst endCondLst endSync iterate childTnLst subTnLst'),
  barChart: list('barDir grouping varyColors ser dLbls gapWidth overlap serLines axId extLst'),
  lineChart: list('grouping varyColors ser dLbls dropLines hiLowLines upDownBars marker smooth axId extLst'),
  areaChart: list('grouping varyColors ser dLbls dropLines axId extLst'),
  pieChart: list('varyColors ser dLbls firstSliceAng extLst'),
  doughnutChart: list('varyColors ser dLbls firstSliceAng holeSize extLst'),
  scatterChart: list('scatterStyle varyColors ser dLbls axId extLst'),
  bubbleChart: list('varyColors ser dLbls bubble3D bubbleScale showNegBubbles sizeRepresents axId extLst'),
  radarChart: list('radarStyle varyColors ser dLbls axId extLst'),
  line3DChart: list('grouping varyColors ser dLbls dropLines gapDepth axId extLst'),
  area3DChart: list('grouping varyColors ser dLbls dropLines gapDepth axId extLst'),
  pie3DChart: list('varyColors ser dLbls extLst'),
  ofPieChart: list(
    'ofPieType varyColors ser dLbls gapWidth splitType splitPos custSplit secondPieSize serLines extLst',
  ),
  stockChart: list('ser dLbls dropLines hiLowLines upDownBars axId extLst'),
  surfaceChart: list('wireframe ser bandFmts axId extLst'),
  surface3DChart: list('wireframe ser bandFmts axId extLst'),
  bar3DChart: list('barDir grouping varyColors ser dLbls gapWidth gapDepth shape axId extLst'),
  chartSpace: list(
    'date1904 lang roundedCorners AlternateContent style clrMapOvr pivotSource protection chart spPr txPr externalData printSettings userShapes extLst',
  ),
  plotArea: list(
    'layout barChart bar3DChart areaChart area3DChart lineChart line3DChart pieChart pie3DChart doughnutChart ofPieChart radarChart scatterChart bubbleChart stockChart surfaceChart surface3DChart catAx valAx dateAx serAx dTable spPr extLst',
  ),
  chart: list(
    'title autoTitleDeleted pivotFmts view3D floor sideWall backWall plotArea legend plotVisOnly dispBlanksAs extLst',
  ),
  ser: list(
    'idx order tx spPr invertIfNegative pictureOptions marker explosion dPt dLbls trendline errBars cat val xVal yVal bubbleSize bubble3D smooth shape extLst',
  ),
  marker: list('symbol size spPr extLst'),
  dLbls: list(
    'dLbl delete numFmt spPr txPr dLblPos showLegendKey showVal showCatName showSerName showPercent showBubbleSize separator showLeaderLines leaderLines extLst',
  ),
  dLbl: list(
    'idx delete layout tx numFmt spPr txPr dLblPos showLegendKey showVal showCatName showSerName showPercent showBubbleSize separator extLst',
  ),
  legend: list('legendPos legendEntry layout overlay spPr txPr extLst'),
  scaling: list('logBase orientation max min extLst'),
  valAx: list(
    'axId scaling delete axPos majorGridlines minorGridlines title numFmt majorTickMark minorTickMark tickLblPos spPr txPr crossAx crosses crossesAt crossBetween majorUnit minorUnit dispUnits extLst',
  ),
  catAx: list(
    'axId scaling delete axPos majorGridlines minorGridlines title numFmt majorTickMark minorTickMark tickLblPos spPr txPr crossAx crosses crossesAt auto lblAlgn lblOffset tickLblSkip tickMarkSkip noMultiLvlLbl extLst',
  ),
  dateAx: list(
    'axId scaling delete axPos majorGridlines minorGridlines title numFmt majorTickMark minorTickMark tickLblPos spPr txPr crossAx crosses crossesAt auto lblOffset baseTimeUnit majorUnit majorTimeUnit minorUnit minorTimeUnit extLst',
  ),
}
