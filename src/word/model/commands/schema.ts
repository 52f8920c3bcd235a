/**
 * The closed vocabulary of changes to a Word document. Each row: type, what it aims at, payload fields, the properties
 * that it can write, flags. "{name}" stands for the fields of a format family.
 */

/** Fields of the format records, one write path each. */
const FAMILIES = {
  text: 'fontFamily fontSlots fontHint fontSizePt bold italic underline underlineColor strikethrough doubleStrikethrough allCaps smallCaps hidden superscript subscript rightToLeft color highlight shading baselineOffsetPt characterSpacingPt characterScalePercent kerningMinPt language characterStyleId effects',
  paragraph:
    'alignment leftIndentPt rightIndentPt firstLineIndentPt spaceBeforePt spaceAfterPt autoSpaceBefore autoSpaceAfter lineSpacing lineHeightRule keepWithNext keepLinesTogether pageBreakBefore widowControl contextualSpacing suppressLineNumbers kinsoku rightToLeft autoSpaceDE autoSpaceDN listType listLevel borderPreset shading tabStops styleId outlineLevel __leftIndentChars __rightIndentChars __firstLineIndentChars __spaceBeforeLines __spaceAfterLines __snapToGrid __overflowPunctuation __wordWrap __suppressAutoHyphens',
  style:
    'id name type builtIn quickStyle basedOn nextStyleId linkedStyleId paragraphFormat textFormat outlineLevel listId listLevel',
  section:
    'sectionType type pageSize pageMargins marginTop marginRight marginBottom marginLeft marginHeader marginFooter columnCount columnGap columnTracks columnSeparator docGridLinePitch pageColor pageBorder watermark footnoteSettings endnoteSettings suppressEndnotes lineNumbers clientKey',
  table:
    'styleId styleOptions rowBandSize columnBandSize width style borders borderPreset shading autoFit alignment cellPaddingPt position overlap repeatHeaderRow columns clientKey',
  cell: 'width style borders shading verticalAlign hideMark clientKey semanticField',
  picture:
    'altText name widthPx heightPx crop rotation wrap wrapText distanceFromTextPx alignment horizontalPosition verticalPosition wrapPolygon moveWithText lockAnchor allowOverlap layoutInCell',
  shape: 'shapeType widthPx heightPx wrap alignment fill stroke text',
  drawing:
    'name altText widthPx heightPx wrap wrapText distanceFromTextPx alignment horizontalPosition verticalPosition wrapPolygon moveWithText lockAnchor allowOverlap layoutInCell effectExtentPx',
  element:
    'id kind x y width height rotation zIndex hidden locked groupId name clientKey opacity shadow glow shapeType text textBlocks textFormat textMargins textAlignment verticalAlignment textDirection textWrap textFit fill fillOpacity fillGradient stroke strokeWidth strokeOpacity strokeDash bevel customGeometry connectionPoints connectorType routePoints startArrow endArrow fromElementId toElementId fromConnectionSite toConnectionSite fromConnectionPosition toConnectionPosition assetId src altText cornerRadius shapeAdjustments',
  binding: 'key valueType format region condition sensitive xpath storeItemId prefixMappings',
  protection: 'mode enforcement formatting hash salt algorithm spinCount',
  replaceOptions: 'matchCase wholeWord useRegExp',
  tocOptions:
    'title minLevel maxLevel hyperlinks pageNumbers rightAlignPageNumbers tabLeader outlineLevels styleLevels entryFields entryFieldIdentifier entryFieldMinLevel entryFieldMaxLevel useOutlineLevels bookmark captionLabel excludeCaptionLabel pageSeparator pageSequenceIdentifier sequenceSeparator hidePageNumbersInWebLayout preserveTabs preserveNewlines manual contentControl formatPreset',
} as const

/** Not in the editor's own menus; not among the commands that a capability report names; about the session only. */
type Flag = 'notShown' | 'notAdvertised' | 'session'

const TABLE = [
  [
    'paragraph.assignParaIds',
    'word-document',
    'rules previousBlockIds paraIds',
    '$operation',
    'notShown notAdvertised',
  ],
  ['text.insert', 'word-text-range', 'at text', 'text'],
  [
    'text.insertRich',
    'word-text-range',
    'at paragraphs keepLeadingNumber',
    'paragraphs[].runs[].text paragraphs[].runs[].format.{text} paragraphs[].format.{paragraph} paragraphs[].styleId',
  ],
  ['fragment.insert', 'word-document-insertion', 'mediaAssets at fragment', '$operation', 'notAdvertised'],
  [
    'document.insert',
    'word-document-insertion',
    'at document documentAssetId contentControl mediaAssets nativePosition separateTables tablePlacement trailingSeed',
    'position separateTables tablePlacement trailingSeed $operation contentControl.id contentControl.tag contentControl.title contentControl.binding.{binding} contentControl.lock',
    'notAdvertised',
  ],
  ['text.delete', 'word-text-range', 'range allowParagraphMerge', '$operation'],
  ['text.format', 'word-text-range', 'range format', 'format.{text}'],
  ['text.clearFormatting', 'word-text-range', 'range', '$operation'],
  ['text.transformCase', 'word-text-range', 'range transform', 'transform'],
  [
    'text.replaceAll',
    'word-text-range',
    'query replacement options scope',
    'replacement options.{replaceOptions} $operation',
  ],
  ['document.language.set', 'word-document-properties', 'language', 'language'],
  ['document.title.set', 'word-document-properties', 'title', 'title'],
  [
    'document.property.set',
    'word-document-properties',
    'name value category valueType formatId',
    'name value category valueType formatId',
  ],
  ['document.property.delete', 'word-document-properties', 'name category', '$operation name category'],
  ['document.protection.set', 'word-document-protection', 'protection', 'protection.{protection}'],
  [
    'contentControl.insert',
    'word-content-control',
    'blockIds range id tag title binding lock placeholder takeoverControlIds',
    '$operation id tag title binding.{binding} lock placeholder',
  ],
  [
    'contentControl.update',
    'word-content-control',
    'id tag title binding lock placeholder',
    'tag title binding.{binding} lock placeholder',
  ],
  ['contentControl.data.set', 'word-content-control', 'mediaAssets id values', '$operation', 'notShown notAdvertised'],
  [
    'checkBox.insert',
    'word-check-box',
    'at kind checked id title tag',
    '$operation checked id title tag',
    'notAdvertised',
  ],
  [
    'checkBox.update',
    'word-check-box',
    'target checked checkedSymbol uncheckedSymbol defaultChecked sizeHalfPoints enabled',
    'checked checkedSymbol.char checkedSymbol.font uncheckedSymbol.char uncheckedSymbol.font defaultChecked sizeHalfPoints enabled',
    'notAdvertised',
  ],
  ['contentControl.delete', 'word-content-control', 'id', '$operation'],
  ['contentControl.unwrap', 'word-content-control', 'id', '$operation'],
  ['altChunk.convert', 'word-altchunk', 'blockId', '$operation'],
  [
    'paragraph.insert',
    'word-paragraph',
    'id after before position text outsideContentControl comment nativePosition',
    'position $operation text outsideContentControl comment',
  ],
  ['paragraph.split', 'word-paragraph', 'at', '$operation'],
  ['paragraph.merge', 'word-paragraph', 'firstBlockId secondBlockId', '$operation'],
  ['document.blocks.move', 'word-document', 'blockIds afterBlockId', '$operation', 'notShown'],
  ['document.blocks.copy', 'word-document', 'blockIds afterBlockId', '$operation', 'notShown'],
  ['paragraph.delete', 'word-paragraph', 'blockIds', '$operation', 'notShown'],
  ['paragraph.format', 'word-paragraph', 'blockIds format', 'format.{paragraph}'],
  [
    'paragraph.list',
    'word-paragraph',
    'blockIds action startAt level listId definition',
    '$operation action startAt level listId definition',
  ],
  ['style.set', 'word-style-definition', 'style', 'style.{style}'],
  ['style.delete', 'word-style-definition', 'styleId', '$operation'],
  ['break.insert', 'word-text-range', 'at breakType', 'breakType'],
  ['break.delete', 'word-text-range', 'breakId', '$operation'],
  ['section.format', 'word-section', 'sectionId format', 'format.{section}'],
  ['section.delete', 'word-section', 'sectionId removeEmpty', '$operation removeEmpty', 'notShown notAdvertised'],
  ['section.insert', 'word-section', 'afterBlockId sectionType', '$operation sectionType'],
  [
    'headerFooter.configure',
    'word-header-footer',
    'sectionId kind variant differentFirstPage differentOddEven linkedToPrevious includePageNumber pageNumberFormat pageNumberStart',
    'differentFirstPage differentOddEven linkedToPrevious includePageNumber pageNumberFormat pageNumberStart',
    'notShown',
  ],
  [
    'headerFooter.text.replace',
    'word-header-footer',
    'part start end expectedText replacement',
    'replacement',
    'notShown',
  ],
  [
    'headerFooter.set',
    'word-header-footer',
    'mediaAssets sectionId kind variant text content format includePageNumber differentFirstPage differentOddEven linkedToPrevious pageNumberFormat pageNumberStart remove',
    'kind variant text content format includePageNumber differentFirstPage differentOddEven linkedToPrevious pageNumberFormat pageNumberStart remove',
  ],
  ['footnote.add', 'word-footnote', 'at text body customMark', '$operation text body customMark'],
  ['footnote.edit', 'word-footnote', 'footnoteId text body', '$operation text body'],
  ['footnote.delete', 'word-footnote', 'footnoteId', '$operation'],
  ['endnote.add', 'word-endnote', 'at text body customMark', '$operation text body customMark'],
  ['endnote.edit', 'word-endnote', 'endnoteId text body', '$operation text body'],
  ['endnote.delete', 'word-endnote', 'endnoteId', '$operation'],
  ['note.convert', 'word-note', 'noteId to', '$operation to'],
  ['note.separator.set', 'word-note', 'kind part content', '$operation kind part'],
  ['horizontalLine.insert', 'word-paragraph', 'afterBlockId', '$operation'],
  ['toc.insert', 'word-table-of-contents', '{tocOptions} afterBlockId', '$operation'],
  [
    'index.insert',
    'word-index',
    'afterBlockId title columns identifier runIn includeHeadings headingFormat entryPageSeparator pageListSeparator pageRangeSeparator crossReferenceSeparator bookmark letterRange useYomi languageId pageSequenceIdentifier sequenceSeparator tabLeader sortOrder formatPreset',
    '$operation',
  ],
  [
    'index.options',
    'word-index',
    'listId title columns identifier runIn includeHeadings headingFormat entryPageSeparator pageListSeparator pageRangeSeparator crossReferenceSeparator bookmark letterRange useYomi languageId pageSequenceIdentifier sequenceSeparator tabLeader sortOrder formatPreset',
    '$operation',
  ],
  ['index.delete', 'word-index', 'listId keepTitle', '$operation', 'notShown'],
  ['index.update', 'word-index', 'listId markDirty resolvedPages', '$operation resolvedPages'],
  [
    'authorities.insert',
    'word-table-of-authorities',
    'afterBlockId category usePassim keepFormatting tabLeader',
    '$operation',
  ],
  ['authorities.update', 'word-table-of-authorities', 'listId markDirty resolvedPages', '$operation resolvedPages'],
  ['toc.options', 'word-table-of-contents', '{tocOptions} listId', '$operation'],
  ['toc.delete', 'word-table-of-contents', 'listId keepTitle', '$operation'],
  ['toc.update', 'word-table-of-contents', 'listId mode markDirty resolvedPages', '$operation mode resolvedPages'],
  ['selection.set', 'editor-session-selection', 'selection', 'selection', 'session'],
  ['history.undo', 'editor-session-history', '', '$operation', 'session'],
  ['history.redo', 'editor-session-history', '', '$operation', 'session'],
  ['document.restore', 'word-document-restore', 'mediaAssets plan', '$operation', 'notAdvertised'],
  [
    'table.insert',
    'word-table',
    'id at before rows columns values clientKey rowKeys columnKeys headerStyleId bodyStyleId firstColumnStyleId nativePosition trailingParagraph assignNativeIds nativeIdSeed trailingSeed outsideContentControl spans nativeTableGuards',
    'trailingSeed trailingParagraph spans position $operation rows columns values clientKey rowKeys columnKeys headerStyleId bodyStyleId firstColumnStyleId',
  ],
  [
    'table.view.apply',
    'word-table',
    'tableId viewState result',
    '$operation viewState result',
    'notShown notAdvertised',
  ],
  ['table.delete', 'word-table', 'tableId', '$operation'],
  ['form.applyValues', 'word-table', 'tableKey values', '$operation values', 'notShown'],
  ['table.setModel', 'word-table', 'target at model', '$operation model', 'notShown'],
  [
    'table.row.insert',
    'word-table',
    'tableId afterRowId beforeRowId count values inheritFromRowId mergeCells',
    '$operation count values inheritFromRowId mergeCells',
  ],
  ['table.row.delete', 'word-table', 'tableId rowIds', '$operation'],
  [
    'table.fill',
    'word-table',
    'tableId id values columns spans keepStyles mode headerRows assignNativeIds nativeIdSeed assignTableRowParaId',
    'values columns spans $operation keepStyles mode headerRows',
    'notShown notAdvertised',
  ],
  [
    'table.column.insert',
    'word-table',
    'tableId columnIndex count afterColumn values',
    'afterColumn values $operation count',
  ],
  [
    'table.column.delete',
    'word-table',
    'tableId columnIndexes afterColumn count values',
    'afterColumn count values $operation',
  ],
  ['table.column.resize', 'word-table', 'tableId columnIndex widthPt', 'widthPt'],
  ['table.row.resize', 'word-table', 'tableId rowId heightPt', 'heightPt'],
  ['table.cells.merge', 'word-table', 'tableId cellIds from to', 'from to $operation'],
  ['table.cell.split', 'word-table', 'tableId cellId columns', '$operation columns'],
  ['table.repair', 'word-table', 'tableId', '$operation'],
  ['table.reconcileGrid', 'word-table', 'tableId borders', '$operation borders', 'notShown'],
  ['table.format', 'word-table', 'tableId format', 'format.{table}'],
  ['table.cell.format', 'word-table-cell', 'tableId cellIds format', 'format.{cell}'],
  [
    'picture.insert',
    'word-picture',
    'mediaAssets id at assetId format nativePosition',
    'position $operation assetId format.{picture}',
  ],
  ['picture.replace', 'word-picture', 'mediaAssets pictureId assetId altText', 'assetId altText'],
  ['picture.replaceMedia', 'word-picture', 'mediaAssets pictureId assetId', 'assetId'],
  ['embeddedObject.update', 'word-picture', 'mediaAssets nodeId assetId picture', 'assetId'],
  [
    'embeddedObject.insert',
    'word-picture',
    'mediaAssets id at assetId widthPx heightPx object',
    '$operation assetId widthPx heightPx object',
  ],
  ['picture.format', 'word-picture', 'pictureId format', 'format.{picture}'],
  ['picture.delete', 'word-picture', 'pictureId', '$operation'],
  ['math.insert', 'word-math', 'at input display', '$operation input display'],
  ['math.replace', 'word-math', 'mathId input', 'input'],
  [
    'math.edit',
    'word-math',
    'mathId operations',
    'operations.replace operations.insert operations.delete operations.matrix.insertRow operations.matrix.insertColumn operations.matrix.deleteRow operations.matrix.deleteColumn',
  ],
  ['math.setDisplay', 'word-math', 'mathId display', 'display'],
  ['math.move', 'word-math', 'mathId at', '$operation'],
  ['math.delete', 'word-math', 'mathId', '$operation'],
  ['shape.insert', 'word-shape', 'at shapeType text', '$operation shapeType text'],
  ['shape.format', 'word-shape', 'shapeId format', 'format.{shape}'],
  ['shape.delete', 'word-shape', 'shapeId', '$operation'],
  [
    'drawing.insert',
    'word-drawing',
    'mediaAssets at id drawing',
    '$operation drawing.{drawing} drawing.elements[].{element} drawing.container drawing.smartArt.layout drawing.smartArt.items[] drawing.smartArt.appearance drawing.chart.kind drawing.chart.title drawing.chart.style drawing.chart.series[] drawing.chart.legend drawing.chart.categoryAxis drawing.chart.valueAxis drawing.chart.dataLabels',
  ],
  ['drawing.format', 'word-drawing', 'drawingId format', 'format.{drawing}'],
  ['drawing.duplicate', 'word-drawing', 'drawingId at offsetX offsetY', '$operation offsetX offsetY'],
  ['drawing.move', 'word-drawing', 'drawingId at', '$operation'],
  ['drawing.delete', 'word-drawing', 'drawingId', '$operation'],
  ['scan.applyReconstruction', 'word-section', 'mediaAssets clientKey draft', '$operation draft', 'notShown'],
  [
    'template.instantiate',
    'word-section',
    'mediaAssets clientKey model bindings conditions',
    '$operation model bindings conditions',
    'notShown',
  ],
  ['page.setModel', 'word-section', 'mediaAssets clientKey model', '$operation model', 'notShown'],
  ['page.normalizeOrientation', 'word-drawing', 'drawingId rotation', 'rotation', 'notShown'],
  ['drawing.element.setPaint', 'word-drawing-element', 'drawingId elementId fill stroke', 'fill stroke', 'notShown'],
  [
    'drawing.applyPatch',
    'word-drawing-element',
    'mediaAssets drawingId upsert deleteKeys',
    '$operation upsert deleteKeys',
    'notShown',
  ],
  ['drawing.element.add', 'word-drawing-element', 'mediaAssets drawingId element', '$operation element.{element}'],
  ['drawing.element.update', 'word-drawing-element', 'mediaAssets drawingId elementId changes', 'changes.{element}'],
  ['drawing.element.delete', 'word-drawing-element', 'drawingId elementId', '$operation'],
  [
    'drawing.elements.align',
    'word-drawing-element',
    'drawingId elementIds mode relativeTo',
    'mode relativeTo',
    'notShown',
  ],
  ['drawing.elements.group', 'word-drawing-element', 'drawingId elementIds groupId', '$operation', 'notShown'],
  ['drawing.elements.ungroup', 'word-drawing-element', 'drawingId elementIds', '$operation', 'notShown'],
  ['drawing.elements.arrange', 'word-drawing-element', 'drawingId elementIds mode', 'mode'],
  [
    'drawing.elements.duplicate',
    'word-drawing-element',
    'drawingId elementIds offsetX offsetY',
    '$operation offsetX offsetY',
  ],
  ['drawing.canvas.fit', 'word-drawing', 'drawingId padding', 'padding'],
  ['drawing.smartArt.node.update', 'word-smartart', 'drawingId nodeId text', 'text'],
  [
    'drawing.smartArt.node.format',
    'word-smartart',
    'drawingId nodeId format',
    'format.fillColor format.lineColor format.lineWidth format.textColor format.fontFamily format.fontSize format.bold',
  ],
  [
    'drawing.smartArt.node.add',
    'word-smartart',
    'drawingId id text parentNodeId afterNodeId position referenceNodeId',
    '$operation text parentNodeId afterNodeId position referenceNodeId',
  ],
  ['drawing.smartArt.node.delete', 'word-smartart', 'drawingId nodeId', '$operation'],
  ['drawing.smartArt.node.move', 'word-smartart', 'drawingId nodeId direction', '$operation'],
  ['drawing.smartArt.node.promote', 'word-smartart', 'drawingId nodeId', '$operation'],
  ['drawing.smartArt.node.demote', 'word-smartart', 'drawingId nodeId', '$operation'],
  ['drawing.smartArt.node.picture', 'word-smartart', 'drawingId nodeId source altText', 'source altText'],
  ['drawing.smartArt.layout.change', 'word-smartart', 'drawingId layout', 'layout'],
  ['drawing.smartArt.format', 'word-smartart', 'drawingId appearance reset', 'appearance reset'],
  [
    'drawing.chart.update',
    'word-chart',
    'drawingId patch allowCachedSeriesOnly',
    'patch.title patch.style patch.series patch.legend patch.categoryAxis patch.valueAxis patch.dataLabels',
  ],
  ['link.add', 'word-hyperlink', 'range url textStyleId', '$operation url format.characterStyleId'],
  ['link.edit', 'word-hyperlink', 'linkId url tooltip', 'url tooltip', 'notShown'],
  ['link.text.set', 'word-hyperlink', 'linkId text', 'text'],
  ['link.remove', 'word-hyperlink', 'linkId', '$operation', 'notShown'],
  ['bookmark.add', 'word-bookmark', 'range name', '$operation name'],
  ['bookmark.rename', 'word-bookmark', 'name newName', 'name newName'],
  ['bookmark.delete', 'word-bookmark', 'name', '$operation name'],
  [
    'reference.insert',
    'word-reference-field',
    'at targetId targetType insertAs includePosition hyperlink preserveFormatting textStyleId',
    '$operation targetId targetType insertAs includePosition hyperlink preserveFormatting format.characterStyleId',
  ],
  [
    'reference.edit',
    'word-reference-field',
    'fieldId targetId targetType insertAs includePosition hyperlink preserveFormatting textStyleId',
    'targetId targetType insertAs includePosition hyperlink preserveFormatting format.characterStyleId',
  ],
  ['reference.update', 'word-reference-field', 'fieldId', '$operation'],
  ['reference.updateAll', 'word-reference-field', '', '$operation'],
  ['reference.delete', 'word-reference-field', 'fieldId', '$operation'],
  ['citation.source.upsert', 'word-citation-library', 'source', 'source'],
  ['citation.source.delete', 'word-citation-library', 'sourceId', '$operation'],
  ['citation.style.set', 'word-citation-library', 'styleId locale', 'styleId locale'],
  ['citation.insert', 'word-citation-field', 'at cluster renderedText', '$operation cluster renderedText'],
  ['citation.edit', 'word-citation-field', 'fieldId cluster renderedText', 'cluster renderedText'],
  ['citation.delete', 'word-citation-field', 'fieldId', '$operation', 'notShown'],
  ['citation.updateAll', 'word-citation-field', 'renderedTextByFieldId', '$operation'],
  ['bibliography.insert', 'word-bibliography-field', 'at gallery title renderedEntries', '$operation renderedEntries'],
  ['bibliography.update', 'word-bibliography-field', 'fieldId renderedEntries', '$operation renderedEntries'],
  [
    'field.insert',
    'word-field',
    'at field identifier numberFormat chapterLevel separator behavior resetTo styleName styleMode propertyName entryText entryLevel entryIdentifier indexMain indexSub indexCrossReference indexPageRangeBookmark indexBoldPageNumber indexItalicPageNumber indexYomi longCitation shortCitation category authorityBoldPageNumber authorityItalicPageNumber',
    '$operation field identifier numberFormat chapterLevel separator behavior resetTo styleName styleMode propertyName',
  ],
  ['field.update', 'word-field', 'fieldId', '$operation', 'notShown'],
  ['field.delete', 'word-field', 'fieldId', '$operation'],
  ['field.unlink', 'word-field', 'fieldId', '$operation'],
  ['field.updateAll', 'word-field', 'includeGeneratedLists markDirty', '$operation'],
  [
    'caption.insert',
    'word-caption',
    'id bookmarkName target label text nativePosition position numberFormat chapterLevel separator textSeparator excludeLabel styleId',
    '$operation bookmarkName label text position numberFormat chapterLevel separator textSeparator excludeLabel styleId',
  ],
  [
    'comment.add',
    'word-comment',
    'range scope text body suggestion externalId marker',
    '$operation text body suggestion externalId scope marker',
  ],
  ['comment.edit', 'word-comment', 'commentId text body suggestionStatus', 'text body suggestionStatus'],
  ['comment.reply', 'word-comment', 'commentId text body', '$operation text body'],
  ['comment.replaceAnchoredContent', 'word-comment', 'commentId expectedText text', '$operation text', 'notShown'],
  ['comment.resolve', 'word-comment', 'commentId resolved', 'resolved'],
  ['comment.delete', 'word-comment', 'commentId', '$operation'],
  ['comment.deleteAll', 'word-comment', 'authors resolved', '$operation'],
  ['tracking.set', 'word-track-changes', 'enabled trackFormatting trackMoves', 'enabled trackFormatting trackMoves'],
  ['revision.accept', 'word-revision', 'revisionIds', '$operation'],
  ['revision.reject', 'word-revision', 'revisionIds', '$operation'],
  [
    'revision.suggestReplace',
    'word-revision',
    'zoneId originalText content provenance',
    '$operation',
    'notShown notAdvertised',
  ],
] as const satisfies readonly (readonly [
  type: string,
  domain: string,
  payload: string,
  writes: string,
  flags?: string,
])[]

export type DocxCommandType = (typeof TABLE)[number][0]
/** The part of a document, or of the session, that a command aims at. */
export type CommandTargetDomain = (typeof TABLE)[number][1]

export interface DocxCommandDefinition {
  readonly type: DocxCommandType
  readonly payloadKeys: readonly string[]
  /** The properties that the type can change, as paths into the command. */
  readonly writes: readonly string[]
  readonly scope: 'document' | 'session'
  /** Named by capability reports. */
  readonly legacyAdvertised: boolean
}

const words = (text: string) => text.split(' ').filter((word) => word !== '')

const expand = (text: string) =>
  words(text).flatMap((word) => {
    const family = /^(.*)\{(\w+)\}$/.exec(word)
    return family ? words(FAMILIES[family[2] as keyof typeof FAMILIES]).map((field) => family[1] + field) : [word]
  })

const hasFlag = (flags: string | undefined, flag: Flag) => words(flags ?? '').includes(flag)

const rows = TABLE.map(([type, domain, payload, writes, flags]) => ({ type, domain, payload, writes, flags }))

export const docxCommandSchema: Readonly<Record<DocxCommandType, DocxCommandDefinition>> = Object.freeze(
  Object.fromEntries(
    rows.map(({ type, payload, writes, flags }) => [
      type,
      Object.freeze({
        type,
        payloadKeys: expand(payload),
        writes: expand(writes),
        scope: hasFlag(flags, 'session') ? 'session' : 'document',
        legacyAdvertised: !hasFlag(flags, 'notAdvertised'),
      }),
    ]),
  ) as unknown as Record<DocxCommandType, DocxCommandDefinition>,
)

export const commandTargetDomains = Object.freeze(
  Object.fromEntries(rows.map(({ type, domain }) => [type, domain])) as Record<DocxCommandType, CommandTargetDomain>,
)

export const WORD_EDITOR_PUBLIC_COMMAND_TYPES: readonly DocxCommandType[] = rows.map(({ type }) => type)

/** What the editor's own interface sends. */
export const WORD_EDITOR_CURRENT_UI_COMMAND_TYPES: readonly DocxCommandType[] = rows
  .filter(({ flags }) => !hasFlag(flags, 'notShown'))
  .map(({ type }) => type)

export const legacyAdvertisedCommandTypes: readonly DocxCommandType[] = rows
  .filter(({ flags }) => !hasFlag(flags, 'notAdvertised'))
  .map(({ type }) => type)

export function isDocxCommandType(type: unknown): type is DocxCommandType {
  return typeof type === 'string' && Object.hasOwn(docxCommandSchema, type)
}
