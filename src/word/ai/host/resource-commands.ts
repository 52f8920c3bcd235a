/*
 * Runs the commands whose content has to be fetched before the editor can take it. Files come
 * through the host's resolver and captured content through the transfer store, each checked
 * against the budget. What arrives is then turned into an ordinary command: a picture by way of a
 * registered asset, a SmartArt picture as a data URL, and documents and marked-up text by way of
 * insertDocument. Everything up to that last step is asynchronous, so the document may have
 * changed since the command was given.
 */
import {
  type AiCommandInput,
  type AiContentTransferStore,
  aiTransferPayloadSize,
  aiTransferRepresentations,
} from '@/core/ai'
import { escapeXml10Text, toDataUrl } from '@/ooxml'
import { assertMemoryBudget, type DocxCommand, type WordPosition } from '@/word/model'
import { DOCX_MIME_TYPE, type TransactionOptions, type WordEditorController, type WordTransaction } from '../../session'
import { invalid, refusal } from '../errors'
import { unusedControlId } from '../handles/control-ids'
import { readHostFile, type ResolveResource } from './resolved-resource'

/**
 * A type that is added here goes to insertFile, which takes whatever it doesn't test for by name
 * as a replacement of a picture.
 */
export const PATH_COMMANDS = [
  'picture.insertFromPath',
  'picture.replaceFromPath',
  'document.insertFromPath',
  'drawing.smartArt.node.pictureFromPath',
] as const

const IMAGES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

export interface HostResourcePorts {
  readonly controller: WordEditorController
  readonly resolveResource?: ResolveResource
  readonly contentTransfer?: AiContentTransferStore
  readonly getContext: () => unknown
  /** Bytes that one file may take. */
  readonly budget: number
}

/**
 * One shape for all of these commands: handle belongs to transfers and path to files, so a field
 * may be read just in the branch of its own type.
 */
interface ResourceCommand extends AiCommandInput {
  readonly path: string
  readonly handle: string
  readonly at: WordPosition
  readonly documentName?: string
  readonly contentControl?: DocxCommand<'document.insert'>['contentControl'] | true
}

/** Content that comes from outside of the call: a file of the host's, or what another document has captured. */
export class HostResourceCommands {
  constructor(private readonly ports: HostResourcePorts) {}

  isResourceCommand(type: string): boolean {
    return type === 'content.transfer.insert' || (PATH_COMMANDS as readonly string[]).includes(type)
  }

  /**
   * The cast checks nothing. Callers should have asked isResourceCommand, because every type but
   * the transfer is handled as a file.
   */
  run(input: AiCommandInput, transaction: TransactionOptions): Promise<WordTransaction> {
    const command = input as ResourceCommand
    return command.type === 'content.transfer.insert'
      ? this.insertTransferred(command, transaction)
      : this.insertFile(command, transaction)
  }

  private async insertFile(command: ResourceCommand, transaction: TransactionOptions): Promise<WordTransaction> {
    const { controller, resolveResource, getContext, budget } = this.ports
    if (!resolveResource) throw refusal('NotSupported', 'The host has not configured AI resource path resolution.')
    const { type, path } = command
    const isDocument = type === 'document.insertFromPath'
    const isNew = isDocument || type === 'picture.insertFromPath'
    const request = {
      path,
      kind: isDocument ? 'document' : 'image',
      operation: isNew ? 'insert' : 'replace',
      accept: isDocument ? [DOCX_MIME_TYPE] : IMAGES,
    } as const
    const { blob, fileName, mimeType } = await readHostFile(resolveResource, request, getContext(), budget)
    if (isDocument) {
      return this.insertDocument(blob, command, command.documentName ?? fileName, transaction)
    }
    // An empty type, which readHostFile gives when nothing tells the type, is refused here too.
    // Documents have returned before this test.
    if (!mimeType.startsWith('image/')) {
      throw invalid(`The resolved file must be a picture; it is ${mimeType || 'of an unknown type'}.`, { path: 'path' })
    }
    // This command carries its picture in itself as a data URL, so no asset is registered for it.
    if (type === 'drawing.smartArt.node.pictureFromPath') {
      const { drawingId, nodeId, altText } = command as unknown as DocxCommand<'drawing.smartArt.node.picture'>
      const source = await dataUrl(blob, mimeType)
      // An empty alt text is passed on, as it differs from none being given.
      const alt = altText === undefined ? {} : { altText }
      return controller.execute(
        { type: 'drawing.smartArt.node.picture', drawingId, nodeId, source, ...alt },
        transaction,
      )
    }
    // Registration has to come first, because the commands below name the picture by the id of its
    // asset.
    const { id: assetId } = await controller.registerMediaAsset(blob, { fileName, mimeType })
    const { pictureId, altText, format, at } = command as unknown as DocxCommand<'picture.replace'> &
      DocxCommand<'picture.insert'>
    return controller.execute(
      type === 'picture.insertFromPath'
        ? { type: 'picture.insert', at, assetId, ...(format ? { format } : {}) }
        : { type: 'picture.replace', pictureId, assetId, ...(altText !== undefined && { altText }) },
      transaction,
    )
  }

  private async insertTransferred(command: ResourceCommand, transaction: TransactionOptions): Promise<WordTransaction> {
    const { controller, contentTransfer, getContext, budget } = this.ports
    if (!contentTransfer) {
      throw refusal('NotSupported', 'The Host has not configured shared content-transfer storage.')
    }
    const accept = [DOCX_MIME_TYPE, ...IMAGES, 'text/html', 'text/plain']
    const payload = await contentTransfer.resolve({ handle: command.handle, operation: 'insert', accept }, getContext())
    // The size is that of the whole payload, before one of its representations is chosen.
    assertMemoryBudget(aiTransferPayloadSize(payload), budget, 'Resolved content-transfer resources')
    const binary = payload.binary ?? []
    // The order of choice is document, picture, HTML, plain text. A capture that has both a DOCX
    // and a PNG is inserted as the document.
    const document = binary.find(({ mime }) => mime === DOCX_MIME_TYPE)
    const image = binary.find(({ mime }) => IMAGES.includes(mime))
    const name = command.documentName ?? 'Transferred content.docx'
    if (document) return this.insertDocument(document.blob, command, name, transaction)
    if (image) {
      // "image/webp" gives "webp"; JPEG is the exception, as its usual extension is "jpg".
      const extension = image.mime === 'image/jpeg' ? 'jpg' : image.mime.slice('image/'.length)
      const fileName = `Transferred image.${extension}`
      const { id: assetId } = await controller.registerMediaAsset(image.blob, { fileName, mimeType: image.mime })
      return controller.execute({ type: 'picture.insert', at: command.at, assetId }, transaction)
    }
    const { html, plainText } = payload
    // Plain text goes in as text unless a content control is wanted. The control is made by
    // insertDocument, so the text then takes the way through HTML.
    if (!html && plainText && !command.contentControl) {
      return controller.execute({ type: 'text.insert', at: command.at, text: plainText }, transaction)
    }
    // "a\nb" becomes two paragraphs, <p>a</p><p>b</p>. Escaping keeps a "<" in the text from being
    // read as markup.
    const paragraphs = plainText.split('\n').map((line) => `<p>${escapeXml10Text(line)}</p>`)
    const content = html || (plainText && paragraphs.join(''))
    if (content) {
      return this.insertDocument(new Blob([content], { type: 'text/html' }), command, name, transaction)
    }
    const offered = aiTransferRepresentations(payload).join(', ')
    throw invalid(`The captured content offers ${offered}; this document accepts ${accept.join(', ')}.`)
  }

  private insertDocument(
    source: Blob,
    { at, contentControl }: ResourceCommand,
    documentName: string,
    transaction: TransactionOptions,
  ): Promise<WordTransaction> {
    // True asks for a control with a fresh id. The ids in use are gathered now, after the content
    // has been awaited, so that controls made in the meantime count as well.
    const control =
      contentControl === true
        ? { id: unusedControlId(new Set(this.ports.controller.getDocument().contentControls.map(({ id }) => id))) }
        : contentControl
    return this.ports.controller.insertDocument(source, {
      at,
      documentName,
      ...(control && { contentControl: control }),
      transaction,
    })
  }
}

const dataUrl = async (blob: Blob, mimeType: string) => toDataUrl(new Uint8Array(await blob.arrayBuffer()), mimeType)
