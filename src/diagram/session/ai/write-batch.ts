import type { AiCommandInput } from '@/core/ai'
import {
  type Point,
  type ShapePreset,
  type VsdxAction,
  type VsdxElement,
  type VsdxPage,
  withMembers,
} from '../../model'
import type { VsdxKernelEditorSession } from '../session'
import { elementOf, vsdxAiError } from './error'

/** What one write command comes to. */
export interface Plan {
  readonly actions: readonly VsdxAction[]
  /** How many things it changes, where the command itself tells. */
  readonly effectCount?: number
  readonly createdIds?: readonly string[]
}

export interface StencilOffer {
  readonly id?: string
  readonly label?: string
  readonly shapes: readonly (Pick<ShapePreset, 'id' | 'shapeType'> & Partial<ShapePreset>)[]
}

/** What the host lends to writes. */
export interface WriteHost {
  readonly stencils: readonly StencilOffer[]
  readonly author: string
  readonly maxPictureBytes: number
  readonly resolveResource?: (request: object, context: unknown) => unknown
  getContext(): unknown
  now(): string
}

/** One call's write commands: each sees what those before it add. */
export class WriteBatch {
  /** Connection points as earlier commands left them. */
  readonly connectionPointsByElementId = new Map<string, readonly Point[]>()
  /** Elements of the pages as earlier commands leave them. */
  private readonly changed = new Map<string, VsdxElement>()
  private readonly pendingByPage = new Map<number, VsdxElement[]>()
  private readonly taken: Set<string>
  private readonly numbers = new Set<number>()
  private readonly counts = new Map<string, number>()
  private readonly pageIds: Set<number>
  private comments = 0

  constructor(
    private readonly session: VsdxKernelEditorSession,
    readonly host: WriteHost,
  ) {
    const pages = session.peekPages()
    this.taken = new Set(pages.flatMap(({ elements }) => elements.map(({ id }) => id)))
    this.pageIds = new Set(pages.map(({ id }) => id))
  }

  get pages(): readonly VsdxPage[] {
    return this.session.peekPages()
  }

  /** Those of the page, and those that this call adds to it, as earlier commands leave them. */
  elementsOf(page: VsdxPage): readonly VsdxElement[] {
    const elements = [...page.elements, ...(this.pendingByPage.get(page.id) ?? [])]
    return this.changed.size ? elements.map((one) => this.changed.get(`${page.id} ${one.id}`) ?? one) : elements
  }

  /** An element, and the group that it is a member of. */
  placeOf(page: VsdxPage, id: string, commandIndex: number): { element: VsdxElement; group?: VsdxElement } {
    const elements = this.elementsOf(page)
    const here = elements.find((one) => one.id === id)
    if (here) return { element: here }
    const element = elementOf(withMembers(elements), page.id, id, commandIndex)
    return { element, group: elements.find((one) => withMembers([one]).includes(element))! }
  }

  /** What a command makes of an element: the next one may join it to others, or change another member of it. */
  noteChanged(page: VsdxPage, element: VsdxElement): void {
    this.changed.set(`${page.id} ${element.id}`, element)
  }

  note(page: VsdxPage, element: VsdxElement): void {
    this.pendingByPage.set(page.id, [...(this.pendingByPage.get(page.id) ?? []), element])
  }

  assertNewClientId(page: VsdxPage, { clientId }: AiCommandInput, commandIndex: number): void {
    if (clientId === undefined || !this.elementsOf(page).some((element) => element.clientId === clientId)) return
    throw vsdxAiError('InvalidArgument', `Duplicate clientId ${String(clientId)} on page ${page.id}`, {
      commandIndex,
      path: `commands[${commandIndex}].clientId`,
    })
  }

  /** Ids and the place on top of the page for a new element. */
  identity(page: VsdxPage, command: AiCommandInput, commandIndex: number, prefix: string) {
    this.assertNewClientId(page, command, commandIndex)
    const sourceShapeId = this.session.nextSourceShapeId(this.numbers)
    this.numbers.add(sourceShapeId)
    const id = this.session.sharedElementId(sourceShapeId) ?? this.newId(prefix)
    this.taken.add(id)
    const { clientId } = command
    const zIndex = this.elementsOf(page).length
    return { id, sourceShapeId, zIndex, ...(clientId !== undefined && { clientId }) }
  }

  private newId(prefix: string): string {
    for (;;) {
      const count = (this.counts.get(prefix) ?? 0) + 1
      this.counts.set(prefix, count)
      const id = `${prefix}-new-${count}`
      if (!this.taken.has(id)) return id
    }
  }

  commentId(): string {
    return this.session.sharedCommentId() ?? `comment-ai-${this.session.getRevision()}-${++this.comments}`
  }

  /** The smallest number that no page has, unless others add pages, too. */
  pageId(): number {
    let id = this.session.isShared ? this.session.nextPageId() : 0
    while (this.pageIds.has(id)) id++
    this.pageIds.add(id)
    return id
  }

  master(masterId: unknown, commandIndex: number): StencilOffer['shapes'][number] | undefined {
    if (masterId === undefined) return undefined
    for (const { shapes } of this.host.stencils) {
      const shape = shapes.find(({ id }) => id === masterId)
      if (shape) return shape
    }
    const message = `Unknown master shape ${String(masterId)}. Read stencils.get for available masters.`
    throw vsdxAiError('InvalidArgument', message, { commandIndex, path: `commands[${commandIndex}].masterId` })
  }
}
