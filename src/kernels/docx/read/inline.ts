/*
 * Turns the XML content of one paragraph into a tree of inline nodes. Children of a container and
 * children of a run take separate routes, but both append to a flat list that the caller hands
 * down; once a container is read, its list is folded so that field and bookmark ends standing in
 * it become single nodes. Ends without a partner there remain as marker nodes. While reading, the
 * class keeps a stack of the tracked changes around the current place, and, if the context listens
 * for origins, the stretch of source behind each node it reports.
 */
import { importOmmlMathAst, mathAstTextFallback, renderMathAstMathMl } from '@/text/equations'
import {
  type BookmarkNode,
  type DocxElementType,
  type DrawingNode,
  type FieldNode,
  type FormField,
  type GroupNode,
  type InlineNode,
  parseFieldInstruction,
  promptOfField,
  type PictureNode,
  type RevisionNode,
  type TextFormat,
  type TextNode,
} from '@/word/model'
import {
  childOf,
  chosenBranch,
  descendants,
  findIn,
  isOn,
  numberOf,
  switchOf,
  valueOf,
  childrenNamed,
  type XmlElement,
} from '../xml/element'
import { nodeId, pathOf, type Origin, type ReadContext, type SourcePart } from './context'
import { boundText } from './bound-text'
import { openControl } from './content-control'
import { readTextFormat } from './formats'
import { readDrawing } from './drawing'
import { readTrackedEquation } from './tracked-equation'
import { readVml } from './vml'

/** What stands in the text without showing there: an end of a range, a piece of a field's code. */
export type MarkerNode = GroupNode & {
  readonly name?: string
  /**
   * Holds begin, separate or end, and is an empty string when the attribute is missing; such a
   * mark takes no part in pairing.
   */
  readonly fieldCharType?: string
  /** The field's result is stale; its program makes it anew on opening. */
  readonly dirty?: boolean
  /**
   * One raw piece of a field's code. A code may be spread over several runs, so a piece alone need
   * not make a whole instruction.
   */
  readonly instruction?: string
  /** The element of a range of moved text that nobody read yet. */
  readonly rangeElement?: string
  readonly author?: string
  readonly date?: string
}

/**
 * Both ends of a permission or a move get the same type, while the two ends of a bookmark get
 * different ones. Pairing bookmarks depends on that difference.
 */
const MARKERS: Readonly<Record<string, DocxElementType>> = {
  'w:bookmarkStart': 'bookmarkStart',
  'w:bookmarkEnd': 'bookmarkEnd',
  'w:commentRangeStart': 'commentRangeStart',
  'w:commentRangeEnd': 'commentRangeEnd',
  'w:permStart': 'permissionRange',
  'w:permEnd': 'permissionRange',
  'w:moveFromRangeStart': 'moveRange',
  'w:moveFromRangeEnd': 'moveRange',
  'w:moveToRangeStart': 'moveRange',
  'w:moveToRangeEnd': 'moveRange',
  'w:subDoc': 'subDocument',
}

/** Stale results of other programs, which an edited paragraph does without. */
const DROPPED = new Set(['w:proofErr', 'w:lastRenderedPageBreak', 'w:rPr', 'w:pPr', 'w:sdtPr', 'w:sdtEndPr'])

/**
 * Marks inside a run that get a type of their own. Elements absent here aren't lost: they become
 * groups without a type.
 */
const RUN_MARKERS: Readonly<Record<string, DocxElementType>> = {
  'w:footnoteRef': 'noteBodyReference',
  'w:endnoteRef': 'noteBodyReference',
  'w:separator': 'noteSeparator',
  'w:continuationSeparator': 'noteSeparator',
  'w:annotationRef': 'annotationReference',
  'w:commentReference': 'commentReference',
  'w:dayShort': 'dateBlock',
  'w:dayLong': 'dateBlock',
  'w:monthShort': 'dateBlock',
  'w:monthLong': 'dateBlock',
  'w:yearShort': 'dateBlock',
  'w:yearLong': 'dateBlock',
}

/**
 * The computed keys join a change and an end, so Ins and Start give w:customXmlInsRangeStart; that
 * makes eight entries of the type controlRange.
 */
const GROUPS: Readonly<Record<string, DocxElementType>> = {
  'w:smartTag': 'smartTag',
  'w:customXml': 'customXml',
  'w:dir': 'bidirectional',
  'w:bdo': 'bidirectional',
  ...Object.fromEntries(
    ['Ins', 'Del', 'MoveFrom', 'MoveTo'].flatMap((change) =>
      ['Start', 'End'].map((end) => [`w:customXml${change}Range${end}`, 'controlRange'] as const),
    ),
  ),
}

/**
 * The two halves of a move count as an insertion and a deletion. What links them is added apart
 * from this, as the move of the revision.
 */
const CHANGES: Readonly<Record<string, 'insert' | 'delete'>> = {
  'w:ins': 'insert',
  'w:moveTo': 'insert',
  'w:del': 'delete',
  'w:moveFrom': 'delete',
}

/** Reads the content of one paragraph. */
export class InlineReader {
  /**
   * Keyed by the node object itself, so a copy made with a spread has no entry. It stays empty
   * when the context has no onOrigin, and then made nodes get no stretch either.
   */
  private readonly origins = new Map<InlineNode, Origin>()
  /**
   * Ids of the tracked changes around the element being read, outermost first. An empty list means
   * that the content stands outside any insertion or deletion.
   */
  private readonly changes: string[] = []

  constructor(
    private readonly context: ReadContext,
    private readonly part: SourcePart,
    /** The paragraph, named by the changes in it. */
    private readonly blockId: string,
  ) {}

  /** Beside the body, an object says in which part its pictures are found. */
  private inItsPart<Read extends PictureNode | DrawingNode>(node: Read): Read {
    const { path } = this.part
    // Nodes of the main part are returned as they are, so a node without partPath belongs to the
    // main part.
    if (path === this.context.file.mainPart) return node
    if (node.type === 'inlinePicture') return { ...node, partPath: path }
    const elements = node.elements.map((one) => (one.kind === 'image' ? { ...one, partPath: path } : one))
    return { ...node, partPath: path, elements }
  }

  /**
   * Paths count all children, dropped ones included, so an index stays the position in the source.
   * Pairing happens once per container: a field that begins in this element and ends inside a
   * nested one keeps its separate marks.
   */
  read(parent: XmlElement, path: string): InlineNode[] {
    const nodes: InlineNode[] = []
    for (const [index, child] of parent.children.entries()) this.element(child, pathOf(path, index), nodes)
    return this.pair(nodes)
  }

  /** Marks that stand before the paragraph, between blocks. */
  marker(element: XmlElement, path: string): MarkerNode | undefined {
    const sourceType = MARKERS[element.name]
    if (!sourceType) return undefined
    const { 'w:id': sourceId, 'w:name': name } = element.attributes
    // One name is kept for each direction: w:moveFromRangeStart sets moveFrom, and a later named
    // start of that direction replaces it. A mark without a name leaves the entry alone.
    if (sourceType === 'moveRange' && name !== undefined) {
      this.context.moves.set(element.name.includes('From') ? 'moveFrom' : 'moveTo', name)
    }
    return this.at(element, {
      id: nodeId(sourceType, path),
      type: 'inlineGroup',
      children: [],
      sourceType,
      sourcePath: path,
      ...(sourceId !== undefined && { sourceId }),
      ...(name !== undefined && { name }),
    })
  }

  /** Puts fields and bookmarks together whose ends stand in the same list. */
  pair(nodes: readonly InlineNode[]): InlineNode[] {
    // Fields come first, so that a bookmark around a field encloses the finished node. A bookmark
    // with one end inside a field's result and the other outside stays unpaired, because no list
    // holds both ends. With nothing to pair, the given list itself is returned, not a copy.
    const withFields = nodes.some((node) => node.sourceType === 'complexField') ? this.pairFields(nodes) : nodes
    return withFields.some((node) => node.sourceType === 'bookmarkEnd')
      ? this.pairBookmarks(withFields)
      : (withFields as InlineNode[])
  }

  private element(element: XmlElement, path: string, nodes: InlineNode[]): void {
    const { name, attributes } = element
    // A run gets no node of its own here; its content goes straight into the caller's list. That
    // is how the begin, code and end of a field, which may stand in different runs, meet in one
    // list for pairing.
    if (name === 'w:r') return this.run(element, path, nodes)
    if (DROPPED.has(name)) return
    const marker = this.marker(element, path)
    if (marker) return void nodes.push(marker)
    const change = CHANGES[name]
    if (change) return void nodes.push(this.change(element, path, change))
    const source = { sourcePath: path }
    switch (name) {
      case 'w:hyperlink': {
        const target = this.part.relationships.get(attributes['r:id'] ?? '')
        const anchor = attributes['w:anchor']
        const url = target && (target.isExternal ? target.target : `#${target.target}`)
        // A target page.htm with the anchor part2 gives page.htm#part2. A URL that holds a #
        // already keeps its form, which includes each internal target, since those were given one
        // above. Without a relationship the link has no URL, and the anchor is kept in its own
        // property.
        const node: InlineNode = {
          id: nodeId('hyperlink', path),
          type: 'hyperlink',
          ...(url !== undefined && { url: anchor && !url.includes('#') ? `${url}#${anchor}` : url }),
          ...(url === undefined && anchor !== undefined && { anchor }),
          ...(attributes['w:tooltip'] !== undefined && { tooltip: attributes['w:tooltip'] }),
          ...(attributes['r:id'] !== undefined && { relationshipId: attributes['r:id'] }),
          children: this.read(element, path),
          sourceType: 'hyperlink',
          ...source,
        }
        return void nodes.push(this.at(element, node))
      }
      case 'w:fldSimple':
        // The instruction is an attribute and the children are the result, so the node is complete
        // at once and needs no pairing of marks.
        return void nodes.push(
          this.at(
            element,
            fieldNode(path, attributes['w:instr'] ?? '', this.read(element, path), {
              syntax: 'simple',
              sourceType: 'simpleField',
              ...fieldFlags(attributes),
            }),
          ),
        )
      case 'w:sdt': {
        // The index is needed, not just the element, because the paths of the content go through
        // it.
        const content = element.children.findIndex((child) => child.name === 'w:sdtContent')
        const id = nodeId('group', path)
        const control = openControl(this.context, element, path)
        const own = content < 0 ? [] : this.read(element.children[content]!, pathOf(path, content))
        // If boundText returns nodes, they take the place of the control's own content. That
        // content is read in either case, since both boundText and close receive it.
        const bound = boundText(this.context, path, control.record, own)
        const children = bound ?? own
        control.close({ inlineNodeId: id, blockIds: [this.blockId] }, bound !== undefined, own)
        return void nodes.push(
          this.at(element, {
            id,
            type: 'inlineGroup',
            contentControlId: control.id,
            children,
            sourceType: 'contentControl',
            ...source,
          }),
        )
      }
      case 'm:oMath':
      case 'm:oMathPara':
        return void nodes.push(...this.equations(element, path))
      case 'mc:AlternateContent': {
        const branch = chosenBranch(element)
        // If no branch is chosen, the whole choice leaves no node.
        if (branch) this.branch(element, branch, path, nodes)
        return
      }
      default: {
        // An element that no case knows still has its children read. It becomes a group without a
        // type, so its text stays in the paragraph.
        const node: InlineNode = {
          id: nodeId('group', path),
          type: 'inlineGroup',
          children: this.read(element, path),
          ...(GROUPS[name] && { sourceType: GROUPS[name] }),
          ...source,
        }
        nodes.push(this.at(element, node))
      }
    }
  }

  /** Content of a choice. Its one node stands for the whole choice, so that the other branches aren't lost. */
  private branch(choice: XmlElement, branch: XmlElement, path: string, nodes: InlineNode[], run?: XmlElement): void {
    // Collected apart from the caller's list, because the number of nodes decides how the choice
    // is represented. Within a run the branch holds run content, which needs that run for its
    // format; elsewhere it holds runs and containers.
    const inner: InlineNode[] = []
    // The path goes through the branch: with the choice at 4 and the branch as its second child,
    // this is 4.1.
    const at = `${path}.${choice.children.indexOf(branch)}`
    for (const [index, child] of branch.children.entries()) {
      if (run) this.runContent(child, pathOf(at, index), run, inner)
      else this.element(child, pathOf(at, index), inner)
    }
    // The node was given the stretch of its own element when it was read. Calling at again
    // overwrites that with the stretch of the choice.
    if (inner.length === 1) nodes.push(this.at(choice, inner[0]!, run))
    else {
      // Several nodes, or none, are held together by a group. They are paired here because this
      // list never passed through read; an empty branch leaves an empty group.
      nodes.push(
        this.at(
          choice,
          { id: nodeId('group', path), type: 'inlineGroup', children: this.pair(inner), sourcePath: path },
          run,
        ),
      )
    }
  }

  private change(element: XmlElement, path: string, changeType: 'insert' | 'delete'): InlineNode {
    const { 'w:author': author, 'w:date': date } = element.attributes
    const move = this.context.moveOf(element, changeType)
    const facts = { type: changeType, blockId: this.blockId, ...(move && { move }), ...this.context.place }
    // The last argument is true when this change stands inside another one. The revision is
    // registered before its content is read, so an outer change comes before those within it.
    const revisionId = this.context.revision(element, facts, this.changes.length > 0)
    // Must surround the reading of the children: runs, texts and equations below look at this
    // stack to learn whether a change encloses them.
    this.changes.push(revisionId)
    const children = this.read(element, path)
    this.changes.pop()
    return this.at(element, {
      id: nodeId('revision', path),
      type: 'revision',
      revisionId,
      changeType,
      ...(author !== undefined && { author }),
      ...(date !== undefined && { date }),
      ...(move && { move }),
      children,
      sourceType: changeType === 'insert' ? 'inserted' : 'deleted',
      sourcePath: path,
    })
  }

  private run(run: XmlElement, path: string, nodes: InlineNode[]): void {
    const changed = findIn(run, 'w:rPr', 'w:rPrChange')
    // With a format change the content is gathered separately, to be wrapped in a revision below.
    // Otherwise the run writes directly into the caller's list.
    const content: InlineNode[] = changed ? [] : nodes
    const before = content.length
    for (const [index, child] of run.children.entries()) this.runContent(child, pathOf(path, index), run, content)
    // A run that added no node ends here, so a format change on an empty run registers no
    // revision.
    if (content.length === before) return
    if (!changed) {
      if (this.changes.length === 0) this.context.endFormat(false)
      return
    }
    const { 'w:author': author, 'w:date': date } = changed.attributes
    const previous = readTextFormat(this.context.theme, childOf(changed, 'w:rPr'))
    // Nodes that have a format are copied with the earlier format, and the copies' ids end in
    // -previous to keep them distinct. Nodes without one, such as breaks, are the same objects in
    // both lists.
    nodes.push(
      this.at(run, {
        id: nodeId('revision', path),
        type: 'revision',
        revisionId: this.context.revision(changed, { type: 'format', blockId: this.blockId, ...this.context.place }),
        changeType: 'format',
        ...(author !== undefined && { author }),
        ...(date !== undefined && { date }),
        children: content,
        previousChildren: content.map((node) =>
          'format' in node ? ({ ...node, id: `${node.id}-previous`, format: previous } as InlineNode) : node,
        ),
        sourcePath: path,
      }),
    )
  }

  private runContent(element: XmlElement, path: string, run: XmlElement, nodes: InlineNode[]): void {
    const { name, attributes } = element
    const { context, part } = this
    // A function, so that the format is worked out only for content that carries one.
    const format = () => context.textFormat(part, run)
    const source = { sourcePath: path }
    const add = (node: InlineNode) => void nodes.push(this.at(element, node, run))
    const text = (value: string, sourceType?: DocxElementType, more: Partial<TextNode> = {}) => {
      // The context is told before each text which changes enclose it. Tabs, breaks and objects
      // are added without this call.
      context.endRevision(this.changes)
      add({
        id: nodeId('text', path),
        type: 'text',
        text: value,
        format: format(),
        ...more,
        ...(sourceType && { sourceType }),
        ...source,
      })
    }
    switch (name) {
      case 'w:t':
        return text(textOf(element))
      case 'w:delText':
        return text(textOf(element), 'deletedText')
      case 'w:tab':
        return add({ id: nodeId('tab', path), type: 'tab', format: format(), ...source })
      case 'w:ptab':
        return add({
          id: nodeId('tab', path),
          type: 'tab',
          format: format(),
          positional: {
            relativeTo: attributes['w:relativeTo'],
            alignment: attributes['w:alignment'],
            leader: attributes['w:leader'],
          },
          sourceType: 'positionalTab',
          ...source,
        })
      case 'w:br':
      case 'w:cr': {
        const kind = attributes['w:type']
        // A missing or other type means a plain line break, and so does w:cr without a type.
        const breakType = kind === 'page' || kind === 'column' ? kind : 'line'
        const clear = attributes['w:clear']
        return add({
          id: nodeId('break', path),
          type: 'break',
          breakType,
          ...(clear && clear !== 'none' && { clear }),
          ...source,
        })
      }
      case 'w:noBreakHyphen':
        return text('\u2011', 'noBreakHyphen')
      case 'w:softHyphen':
        return text('\u00AD')
      case 'w:sym': {
        const char = attributes['w:char'] ?? ''
        // F0B7 gives 61623, which is in range. A missing or unreadable code gives NaN, which fails
        // both comparisons, so it ends as the replacement character, like 0 or a code above FFFF.
        // Font and code are kept beside the text, since the character alone doesn't say which
        // glyph the font shows.
        const code = parseInt(char, 16)
        const font = attributes['w:font'] ?? ''
        return text(code > 0 && code <= 0xffff ? String.fromCharCode(code) : '\uFFFD', 'symbol', {
          __wordSymbolSource: { font, char },
        })
      }
      case 'w:pgNum':
        // The element has no instruction, so PAGE is supplied and the result left empty; readers
        // of the tree meet an ordinary page field.
        return add(
          fieldNode(path, 'PAGE', [], {
            syntax: 'simple',
            sourceType: 'pageNumber' as DocxElementType,
            cachedText: '',
          }),
        )
      case 'w:footnoteReference':
      case 'w:endnoteReference': {
        const id = attributes['w:id'] ?? ''
        const more = {
          ...(isCustomMark(attributes) && { customMarkFollows: true }),
          format: format(),
          ...source,
        }
        return name === 'w:footnoteReference'
          ? add({
              id: nodeId('footnote', path),
              type: 'footnoteReference',
              footnoteId: `word-footnote-${id}`,
              sourceType: 'footnoteReference',
              ...more,
            })
          : add({
              id: nodeId('endnote', path),
              type: 'endnoteReference',
              endnoteId: `word-endnote-${id}`,
              sourceType: 'endnoteReference',
              ...more,
            })
      }
      case 'w:fldChar':
        // Each field character is first a mark of its own. Form data and flags are read on
        // whichever mark has them, but pairing takes them from the begin mark.
        return add({
          id: nodeId('fieldCharacter', path),
          type: 'inlineGroup',
          children: [],
          sourceType: 'complexField',
          fieldCharType: attributes['w:fldCharType'] ?? '',
          ...(childOf(element, 'w:ffData') && { formField: readFormField(childOf(element, 'w:ffData')!) }),
          ...fieldFlags(attributes),
          ...source,
        } as InlineNode)
      case 'w:instrText':
      case 'w:delInstrText':
        // The text is taken raw, not through textOf: pieces are joined later without a separator,
        // so a space at the end of one may be all that divides two words of the code.
        return add({
          id: nodeId('instruction', path),
          type: 'inlineGroup',
          children: [],
          sourceType: 'instruction',
          instruction: element.text,
          ...source,
        } as InlineNode)
      case 'w:drawing':
        return add(this.inItsPart(onItsLine(readDrawing(context, part, element, path, run), format())))
      case 'w:pict':
      case 'w:object':
        return add(this.inItsPart(onItsLine(readVml(context, part, element, path), format())))
      case 'w:ruby': {
        const base = element.children.findIndex((child) => child.name === 'w:rubyBase')
        // The base is read as ordinary content and may hold several runs, while the guide above it
        // is reduced to one string.
        const children = base < 0 ? [] : this.read(element.children[base]!, pathOf(path, base))
        const text = descendants(childOf(element, 'w:rt'), 'w:t')
          .map((one) => one.text)
          .join('')
        // The size is in half points: 12 gives 6 pt, and a missing size counts as 10, which gives
        // 5 pt.
        const halfPoints = numberOf(valueOf(childOf(element, 'w:rubyPr'), 'w:hps')) ?? 10
        const phoneticGuide = { text, fontSizePt: halfPoints / 2 }
        return add({
          id: nodeId('group', path),
          type: 'inlineGroup',
          children,
          sourceType: 'ruby',
          ...(text && { phoneticGuide }),
          ...source,
        })
      }
      case 'mc:AlternateContent': {
        const branch = chosenBranch(element)
        if (branch) this.branch(element, branch, path, nodes, run)
        return
      }
      default: {
        if (DROPPED.has(name)) return
        const sourceType = RUN_MARKERS[name]
        const sourceId = attributes['w:id']
        // The children of an unknown element in a run aren't read. The empty group keeps its
        // place, and its origin where those are recorded.
        return add({
          id: nodeId('mark', path),
          type: 'inlineGroup',
          children: [],
          ...(sourceType && { sourceType }),
          ...(sourceId !== undefined && { sourceId }),
          ...source,
        })
      }
    }
  }

  /** With changes inside it, one that was put in the place of another. */
  private equations(element: XmlElement, path: string): readonly InlineNode[] {
    // Returns one node for an equation without changes inside it, and up to two revisions for one
    // with them.
    const tracked = readTrackedEquation(this.part.source, element)
    if (!tracked) return [this.at(element, this.equation(element, path))]
    // These have no place in the source: what is copied from there would have the changes in it.
    const { before, after, change } = tracked
    // Inside another change no further revision is made. The new state is shown, or the old one
    // when nothing is left of the new.
    if (this.changes.length > 0) return [this.equation(element, path, after || before)]
    const { 'w:author': author, 'w:date': date } = change.attributes
    const halves = [
      ['delete', before],
      ['insert', after],
    ] as const
    // The deletion precedes the insertion. An empty half is left out, so an equation that was only
    // inserted gives one revision. Both halves share a path, so the kind of change is added to
    // their ids to keep these apart.
    return halves.flatMap(([changeType, ooxml]): RevisionNode[] => {
      if (!ooxml) return []
      const facts = { type: changeType, blockId: this.blockId, ...this.context.place }
      return [
        {
          id: `${nodeId('revision', path)}-${changeType}`,
          type: 'revision',
          revisionId: this.context.revision(change, facts),
          changeType,
          ...(author !== undefined && { author }),
          ...(date !== undefined && { date }),
          children: [{ ...this.equation(element, path, ooxml), id: `${nodeId('math', path)}-${changeType}` }],
        },
      ]
    })
  }

  private equation(
    element: XmlElement,
    path: string,
    ooxml = this.part.source.slice(element.start, element.end),
  ): InlineNode {
    const id = nodeId('math', path)
    const { root, compatibility } = importOmmlMathAst(ooxml, `${id}-root`)
    const [run] = descendants(element, 'm:r')
    // The size comes from the first run of the element in the source, even when other markup was
    // passed in. A w:sz of 24 gives 12 pt; without one the node has no font size.
    const halfPoints = numberOf(valueOf(childOf(run, 'w:rPr'), 'w:sz'))
    return {
      id,
      type: 'math',
      ast: root,
      mathMl: renderMathAstMathMl(root),
      textFallback: mathAstTextFallback(root),
      display: element.name === 'm:oMathPara',
      ...(halfPoints && { fontSizePt: halfPoints / 2 }),
      dirty: false,
      compatibility: compatibility as { level: string; issues?: readonly string[] },
      ooxml,
      sourceType: element.name === 'm:oMathPara' ? 'mmlMathParagraph' : 'mmlMath',
      sourcePath: path,
    }
  }

  /**
   * Returns the very object it was given, which keeps the identity that the map of origins relies
   * on. With a run, the stretch covers just the element inside that run, not the run itself.
   */
  private at<Node extends InlineNode>(element: XmlElement, node: Node, run?: XmlElement): Node {
    if (this.context.onOrigin) this.place(node, { node, start: element.start, end: element.end, ...(run && { run }) })
    return node
  }

  /**
   * Callers check for onOrigin first; the assertion below depends on that.
   */
  private place(node: InlineNode, origin: Origin): void {
    this.origins.set(node, origin)
    this.context.onOrigin!(origin)
  }

  /** A node made of several others takes their stretch, when that is made of whole elements side by side. */
  private span(node: InlineNode, first: InlineNode, last: InlineNode): void {
    const from = this.origins.get(first)
    const to = this.origins.get(last)
    if (!this.context.onOrigin || !from || !to) return
    // Both ends stand in one run that holds other content too. The stretch then covers only part
    // of the run, so the run is recorded with it.
    if (from.run && from.run === to.run && !coversRun(from, to, from.run)) {
      return this.place(node, { node, start: from.start, end: to.end, run: from.run })
    }
    // Across runs the stretch must take in whole runs. If text precedes the first mark in its run,
    // start stays undefined and the made node gets no origin; the same holds for text behind the
    // last mark.
    const start = from.run ? (isFirstIn(from, from.run) ? from.run.start : undefined) : from.start
    const end = to.run ? (isLastIn(to, to.run) ? to.run.end : undefined) : to.end
    if (start !== undefined && end !== undefined) this.place(node, { node, start, end })
  }

  private pairFields(nodes: readonly InlineNode[]): InlineNode[] {
    interface Open {
      readonly begin: MarkerNode
      readonly code: InlineNode[]
      readonly result: InlineNode[]
      separator?: InlineNode
    }
    const out: InlineNode[] = []
    const open: Open[] = []
    // Puts a node into the innermost open field, before or after its separator, or into the output
    // when none is open. Finished nested fields go this way too.
    const add = (node: InlineNode) => {
      const field = open.at(-1)
      if (!field) out.push(node)
      else if (field.separator) field.result.push(node)
      else field.code.push(node)
    }
    for (const node of nodes) {
      // A finished field has the type complexField as well but no fieldCharType, so it passes as
      // ordinary content when its list is paired again. Marks that don't fit, such as an end
      // without a begin, are also kept as ordinary nodes.
      const kind = node.sourceType === 'complexField' ? (node as MarkerNode).fieldCharType : undefined
      const field = open.at(-1)
      if (kind === 'begin') open.push({ begin: node as MarkerNode, code: [], result: [] })
      else if (kind === 'separate' && field && !field.separator) field.separator = node
      else if (kind === 'end' && field) {
        // Taken off before the finished field is added, so that add puts it into the field around
        // it and not into itself.
        open.pop()
        const { begin, code, result } = field
        // Fields inside the code would otherwise survive only as text in the instruction.
        const nested = code.filter((one): one is FieldNode => one.type === 'field')
        const { formField, locked, dirty } = begin as unknown as Partial<FieldNode>
        const instruction = instructionText(code)
        const prompt = result.length > 0 ? undefined : promptOfField(instruction)
        // The result gets a pairing of its own, because its bookmarks were set aside here and the
        // outer pass doesn't look into children. A prompt stands in only when the result has no
        // nodes.
        const shown = prompt === undefined ? this.pair(result) : [promptNode(begin.sourcePath!, prompt)]
        const made = fieldNode(begin.sourcePath!, instruction, shown, {
          syntax: 'complex',
          sourceType: 'complexField',
          ...(nested.length > 0 && { instructionFields: nested }),
          ...(formField && { formField }),
          ...(locked && { locked }),
          ...(dirty && { dirty }),
        })
        this.span(made, begin, node)
        add(made)
      } else add(node)
    }
    // What isn't closed here goes on in another paragraph or container.
    for (const { begin, code, separator, result } of open) {
      // Outer fields come first, and all that followed an inner begin went to the inner field, so
      // writing them out in this order restores the original sequence.
      out.push(begin, ...code, ...(separator ? [separator] : []), ...result)
    }
    return out
  }

  private pairBookmarks(nodes: readonly InlineNode[]): InlineNode[] {
    const out: InlineNode[] = []
    const open: { readonly start: MarkerNode; readonly index: number }[] = []
    for (const node of nodes) {
      out.push(node)
      if (node.sourceType === 'bookmarkStart') open.push({ start: node as MarkerNode, index: out.length - 1 })
      if (node.sourceType !== 'bookmarkEnd') continue
      // The latest open start with the same id is taken, so a repeated id matches its nearest
      // start.
      const at = open.findLastIndex(({ start }) => start.sourceId === node.sourceId)
      if (at < 0) continue
      const [{ start, index }] = open.splice(at, 1) as [(typeof open)[0]]
      // After the removal, at is smaller than the length only if a later start is still open,
      // which means that the two overlap. With starts A, B and ends A, B, A keeps its marks, and B
      // becomes a bookmark whose children include the end of A.
      if (at < open.length || start.name === undefined) continue
      const children = out.slice(index + 1, -1)
      const bookmark: BookmarkNode = {
        id: nodeId('bookmark', start.sourcePath!),
        type: 'bookmark',
        name: start.name,
        children,
        ...(start.sourceId !== undefined && { sourceId: start.sourceId }),
        sourcePath: start.sourcePath!,
      }
      this.span(bookmark, start, node)
      // Replaces everything from the start mark to the end mark. Starts still open lie before this
      // index, so their stored indexes remain valid.
      out.splice(index, out.length, bookmark)
    }
    return out
  }
}

const isCustomMark = (attributes: XmlElement['attributes']) =>
  attributes['w:customMarkFollows'] !== undefined && isOn(attributes['w:customMarkFollows'])

/** An object in the line is raised and lowered by its run, like letters. */
const onItsLine = <Placed extends PictureNode | DrawingNode>(node: Placed, { baselineOffsetPt }: TextFormat): Placed =>
  baselineOffsetPt && (node.wrap ?? 'inline') === 'inline' ? { ...node, __baselineOffsetPt: baselineOffsetPt } : node

/**
 * The run's properties aren't content, so a mark right behind them still counts as the first in
 * its run.
 */
const contentOfRun = (run: XmlElement) => run.children.filter((child) => child.name !== 'w:rPr')
/**
 * Compared by position in the source, since an origin holds offsets and not the element.
 */
const isFirstIn = (origin: Origin, run: XmlElement) => contentOfRun(run)[0]?.start === origin.start
const isLastIn = (origin: Origin, run: XmlElement) => contentOfRun(run).at(-1)?.end === origin.end
const coversRun = (from: Origin, to: Origin, run: XmlElement) => isFirstIn(from, run) && isLastIn(to, run)

/** White space at the ends of a text counts only when the file says so. */
function textOf({ text, attributes }: XmlElement): string {
  // Only spaces, tabs and line ends are cut off; a no-break space at either end stays.
  return attributes['xml:space'] === 'preserve' ? text : text.replace(/^[ \t\r\n]+|[ \t\r\n]+$/g, '')
}

/**
 * A flag that is absent or switched off is left out of the result, never set to false.
 */
function fieldFlags(attributes: XmlElement['attributes']): { locked?: true; dirty?: true } {
  return {
    ...(attributes['w:fldLock'] !== undefined && isOn(attributes['w:fldLock']) && { locked: true }),
    ...(attributes['w:dirty'] !== undefined && isOn(attributes['w:dirty']) && { dirty: true }),
  }
}

/**
 * Joins the pieces of a code in order. Groups and revisions have no instruction themselves, so
 * their children are searched.
 */
function instructionText(code: readonly InlineNode[]): string {
  return code
    .map((node) => {
      // A nested field counts with its result, not its code: IF, a PAGE field showing 3, and = 3
      // give a condition on the number 3.
      if (node.type === 'field') return plainText(node.children)
      if (node.type === 'text') return node.text
      return (node as MarkerNode).instruction ?? ('children' in node ? instructionText(node.children) : '')
    })
    .join('')
}

/**
 * Nodes with neither text nor children, such as tabs and breaks, add nothing.
 */
const plainText = (nodes: readonly InlineNode[]): string =>
  nodes.map((node) => (node.type === 'text' ? node.text : 'children' in node ? plainText(node.children) : '')).join('')

/**
 * The text isn't in the file, so the node has no source path and no origin. Its id comes from the
 * path of the field's begin mark.
 */
const promptNode = (path: string, text: string): InlineNode => ({
  id: nodeId('prompt', path),
  type: 'text',
  text,
  format: {},
})

/**
 * For other types of field a target found in the instruction is left out of the node.
 */
const TARGETED = new Set(['REF', 'PAGEREF', 'NOTEREF', 'HYPERLINK'])

/**
 * Entries in more override the values derived from the instruction, but not the source path, which
 * is set last.
 */
export function fieldNode(
  path: string,
  instruction: string,
  children: readonly InlineNode[],
  more: Partial<FieldNode>,
): FieldNode {
  const { fieldType, target } = parseFieldInstruction(instruction)
  return {
    id: nodeId('field', path),
    type: 'field',
    fieldType,
    instruction,
    ...(target !== undefined && TARGETED.has(fieldType) && { target }),
    children,
    ...more,
    sourcePath: path,
  }
}

function readFormField(data: XmlElement): FormField {
  const box = childOf(data, 'w:checkBox')
  const name = valueOf(data, 'w:name')
  // The present state wins over the default; with neither, the box counts as not checked.
  const checked = switchOf(box, 'w:checked')
  const defaultChecked = switchOf(box, 'w:default')
  const size = numberOf(valueOf(box, 'w:size'))
  const list = childOf(data, 'w:ddList')
  // The position counts from 0, and the result wins over the default. With the entries Red and
  // Green, a result of 1 chooses Green; with no position given, the first entry is chosen, and one
  // past the end gives an empty string.
  const chosen = numberOf(valueOf(list, 'w:result') ?? valueOf(list, 'w:default')) ?? 0
  const text = childOf(data, 'w:textInput')
  const maxLength = numberOf(valueOf(text, 'w:maxLength'))
  // For a calculated input the default holds the formula, so it is used only for that type. With
  // the format 0.00, =A1*2 becomes =A1*2 \# "0.00".
  const code = valueOf(text, 'w:type') === 'calculated' ? valueOf(text, 'w:default') : undefined
  const format = valueOf(text, 'w:format')
  const choices = list && childrenNamed(list, 'w:listEntry').map(({ attributes }) => attributes['w:val'] ?? '')
  return {
    ...(name !== undefined && { name }),
    enabled: switchOf(data, 'w:enabled') ?? true,
    ...(box && {
      checkBox: {
        checked: checked ?? defaultChecked ?? false,
        ...(defaultChecked !== undefined && { defaultChecked }),
        ...(size !== undefined && { sizeHalfPoints: size }),
      },
    }),
    ...(choices && { choice: choices[chosen] ?? '', choices }),
    // Files say 0 for any number, too.
    ...(maxLength && { maxLength }),
    ...(code && { formula: format ? `${code} \\# "${format}"` : code }),
  }
}
