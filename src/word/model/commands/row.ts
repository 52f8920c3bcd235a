/** Fields of the format records, one write path each. "{name}" in a row stands for them. */
const FAMILIES = {
  text: 'fontFamily fontSlots fontHint fontSizePt bold italic underline underlineColor strikethrough doubleStrikethrough allCaps smallCaps hidden superscript subscript rightToLeft color highlight shading baselineOffsetPt characterSpacingPt characterScalePercent kerningMinPt language characterStyleId effects',
  paragraph:
    'alignment leftIndentPt rightIndentPt firstLineIndentPt spaceBeforePt spaceAfterPt autoSpaceBefore autoSpaceAfter lineSpacing lineHeightRule keepWithNext keepLinesTogether pageBreakBefore widowControl contextualSpacing suppressLineNumbers kinsoku rightToLeft autoSpaceDE autoSpaceDN listType listLevel borderPreset shading tabStops styleId outlineLevel __leftIndentChars __rightIndentChars __firstLineIndentChars __spaceBeforeLines __spaceAfterLines __snapToGrid __overflowPunctuation __wordWrap __suppressAutoHyphens',
  style:
    'id name type builtIn quickStyle basedOn nextStyleId linkedStyleId paragraphFormat textFormat outlineLevel listId listLevel',
  section:
    'sectionType type pageSize pageMargins marginTop marginRight marginBottom marginLeft marginHeader marginFooter columnCount columnGap columnTracks columnSeparator rightToLeft docGridLinePitch pageColor pageBorder watermark footnoteSettings endnoteSettings suppressEndnotes lineNumbers clientKey',
  table:
    'styleId styleOptions rowBandSize columnBandSize width style borders borderPreset shading autoFit alignment cellPaddingPt position overlap repeatHeaderRow columns clientKey',
  cell: 'width style borders shading verticalAlign hideMark clientKey semanticField',
  picture:
    'altText name widthPx heightPx crop rotation wrap wrapText distanceFromTextPx alignment horizontalPosition verticalPosition wrapPolygon moveWithText lockAnchor allowOverlap layoutInCell',
  shape: 'shapeType widthPx heightPx wrap alignment fill stroke text',
  drawing:
    'name altText widthPx heightPx wrap wrapText distanceFromTextPx alignment horizontalPosition verticalPosition wrapPolygon moveWithText lockAnchor allowOverlap layoutInCell effectExtentPx',
  element:
    'id kind x y width height rotation zIndex hidden locked groupId name clientKey opacity shadow glow shapeType text textBlocks textFormat textMargins textAlignment verticalAlignment textDirection textWrap textFit fill fillOpacity fillGradient stroke strokeWidth strokeOpacity strokeDash bevel customGeometry flipH flipV connectionPoints connectorType routePoints startArrow endArrow fromElementId toElementId fromConnectionSite toConnectionSite fromConnectionPosition toConnectionPosition assetId src altText cornerRadius shapeAdjustments',
  binding: 'key valueType format region condition sensitive xpath storeItemId prefixMappings',
  protection: 'mode enforcement formatting hash salt algorithm spinCount',
  replaceOptions: 'matchCase wholeWord useRegExp',
  tocOptions:
    'title minLevel maxLevel hyperlinks pageNumbers rightAlignPageNumbers tabLeader outlineLevels styleLevels entryFields entryFieldIdentifier entryFieldMinLevel entryFieldMaxLevel useOutlineLevels bookmark captionLabel excludeCaptionLabel pageSeparator pageSequenceIdentifier sequenceSeparator hidePageNumbersInWebLayout preserveTabs preserveNewlines manual contentControl formatPreset',
} as const

/** The words of a text, as a type. */
type Words<Text extends string> = Text extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Text

/** Those that have names; options beyond them may have any. */
type Fields<Payload> = string extends keyof Payload ? never : Extract<keyof Payload, string>

/**
 * What everybody must know of a command. Rows have no defaults for what decides whether something is let through, so that
 * a new command is thought about there.
 */
export interface DocxCommandRow<Payload = never> {
  /** The part of a document, or of the session, that it aims at. */
  readonly aims: string
  /** Its fields, in the order in which they are listed. */
  readonly fields: string
  /** The properties that it can change, as paths into the command; "$operation" where it is one as a whole. */
  readonly writes: string
  /**
   * What protection makes of it: "always" runs, "tracked" can be recorded as tracked changes, and for "structure" no
   * tracked change can stand, so that a document which insists on them refuses it.
   */
  readonly protection: 'always' | 'tracked' | 'structure'
  /** What else of the document says something new afterwards: nothing at all, what it names, or more than that. */
  readonly reach: 'nothing' | 'named' | 'far'
  /** Whether a document that can hold no more than Markdown takes it as it is. */
  readonly markdown: boolean

  /** About the session alone. */
  readonly scope?: 'session'
  /** Not in the editor's own menus. */
  readonly shown?: false
  /** Not named by capability reports. */
  readonly advertised?: false
  /** The paragraphs in which it writes without ever leaving them: what people may do who only fill in a form. */
  readonly fills?: (command: Payload) => readonly string[]
  /** The paragraphs whose wording it changes. */
  readonly rewords?: (command: Payload) => readonly string[]
  /** What its `id` names: a new block, or something else that is new. */
  readonly names?: 'block' | 'object'
  /** What it brings may bear the tags of what it was copied from. */
  readonly copies?: true
  /** It sets how people may work on the document, not what it says. Steps of the history leave that as it is. */
  readonly isSwitch?: true
  /** It changes headers and footers, and nothing else. */
  readonly inHeaderFooter?: true
}

/** A row with the type of the command's fields. */
export type TypedRow<Payload, Aims extends string = string> = Omit<DocxCommandRow<Payload>, 'aims'> & {
  readonly aims: Aims
  /** Only for the type checker. */
  readonly '~payload'?: Payload
}

export type PayloadOf<Row> = Row extends TypedRow<infer Payload> ? Payload : never

/** Says what a command takes and what it does. A field that the row doesn't list is a type error. */
export const command =
  <Payload extends object>() =>
  <const Aims extends string, const Listed extends string>(
    row: TypedRow<Payload, Aims> & {
      readonly fields: Listed &
        (Exclude<Fields<Payload>, Words<Listed>> extends never
          ? unknown
          : { readonly missing: Exclude<Fields<Payload>, Words<Listed>> })
    },
  ): TypedRow<Payload, Aims> =>
    row

export const wordsOf = (text: string) => text.split(' ').filter((word) => word !== '')

/** A list of fields or paths, the families in it written out. */
export const expandFamilies = (text: string): readonly string[] =>
  wordsOf(text).flatMap((word) => {
    const family = /^(.*)\{(\w+)\}$/.exec(word)
    return family ? wordsOf(FAMILIES[family[2] as keyof typeof FAMILIES]).map((field) => family[1] + field) : [word]
  })
