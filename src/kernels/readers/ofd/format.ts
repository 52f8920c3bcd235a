/*
 * Answers the requests of the host for one package: opening, reading and changing parts, drawing
 * pages and writing. Bytes travel apart from the answers: a request puts outgoing ones in
 * document.prepared, and incoming ones need a request that announces them before upload. Drawing
 * needs renderBegin first, and renderEnd drops the fonts and overlays brought for it. The
 * documents read for drawing are kept between render requests until the package, the settings or
 * the fonts change.
 */
import type { KernelFrame } from '../../frame'
import { KernelFailure } from '../../frame'
import type { FormatDocument } from '../format'
import { decodeTiffPage } from '../images/tiff'
import { askForColour } from './colour-host'
import { OfdDocuments, type PageRequest, type RenderOptions } from './document'
import { mendLostEnd } from './lost-end'
import { elementRecord, parseMarkup } from './markup'
import { type OfdLimits, OfdPackage, usualLimits } from './package'
import { isSignatureKept, signatureParts } from './seals'
import { describe, documentBodies, documentPath, resourceParts } from './structure'

interface PartRequest {
  readonly path: string
}

/**
 * One object carries both the pages wanted and the settings of the drawing; render takes them
 * apart.
 */
interface RenderRequest {
  readonly options?: RenderOptions & PageRequest & Partial<OfdLimits> & { readonly colorConverter?: boolean }
}

/** A package of parts whose pages are drawn as SVG. */
export function ofdFormat(configuration: Partial<OfdLimits>, frame: KernelFrame): FormatDocument {
  // Limits of the configuration replace the usual ones and may raise them, unlike those of a
  // single rendering.
  const limits = { ...usualLimits, ...limitsOf(configuration) }
  let opened: OfdPackage | undefined
  // What to do with the next upload. It serves once, and a new announcement replaces one that is
  // still waiting.
  let announced: ((bytes: Uint8Array) => void) | undefined
  let isRendering = false
  let fonts = new Map<string, Uint8Array>()
  /** What pages share stays for the next ones, as long as nothing changes. */
  let drawn: { readonly key: string; readonly documents: OfdDocuments } | undefined

  // Also called just for its check that a package is open.
  const files = () => {
    if (!opened) throw new KernelFailure('InvalidState', 'The package is not open.')
    return opened
  }
  const needRendering = () => {
    if (!isRendering) throw new KernelFailure('InvalidState', 'No rendering has begun.')
  }

  function render({ options = {} }: RenderRequest) {
    needRendering()
    const { pageIndexes, draw, colorConverter, ...settings } = options
    // Pages and draw stay out of the key, so asking for the next page reuses the documents. The
    // revision is in it, as changed parts have to be read again.
    const key = JSON.stringify([files().revision, fonts.size, colorConverter, settings])
    if (drawn?.key !== key) {
      const own = { ...limits }
      for (const [name, limit] of Object.entries(limitsOf(settings))) {
        // A rendering can only tighten the limits: 500 asked where 100 is set stays 100.
        own[name as keyof OfdLimits] = Math.min(own[name as keyof OfdLimits], limit)
      }
      const tools = { limits: own, fonts, ...(colorConverter && { convertColour: askForColour(frame) }) }
      drawn = { key, documents: new OfdDocuments(files(), settings, tools) }
    }
    return drawn.documents.render({ pageIndexes, draw })
  }

  const document: FormatDocument = {
    open(bytes) {
      opened = OfdPackage.open(bytes, limits)
      mendLostEnd(opened)
    },
    upload(bytes) {
      if (!announced) throw new KernelFailure('InvalidState', 'No upload was announced.')
      announced(bytes)
      announced = undefined
      return {}
    },
    requests: {
      initParts() {
        opened = OfdPackage.create()
      },
      state: () => ({ paths: files().paths, dirty: files().isDirty }),
      part({ path }: PartRequest) {
        document.prepared = files().read(path)
      },
      preparePart({ path, render: isOverlay }: PartRequest & { readonly render?: boolean }) {
        if (isOverlay) needRendering()
        // Taken now, so the bytes go to the package that was open when they were announced.
        const target = files()
        announced = (bytes) => (isOverlay ? target.overlay(path, bytes) : target.store(path, bytes))
        return { extensionVersion: 1 }
      },
      documentPath: ({ index, version }: { readonly index: number; readonly version?: string }) => ({
        path: documentPath(files(), index, version),
      }),
      resourceParts({ index, version }: { readonly index?: number; readonly version?: string }) {
        const wanted = documentBodies(files()).flatMap((_, at) => (index === undefined || index === at ? [at] : []))
        // Documents may share resources, so each path is given once.
        return { paths: [...new Set(wanted.flatMap((at) => resourceParts(files(), at, version)))] }
      },
      beginEdit: () => void files(),
      describe: () => describe(files()),
      xml: ({ path }: PartRequest) => elementRecord(parseMarkup(files().read(path))),
      remove: ({ path }: PartRequest) => files().remove(path),
      write({ allowInvalidSignatures }: { readonly allowInvalidSignatures?: boolean }) {
        // Before writing, so a refused write leaves the prepared bytes as they were.
        if (!allowInvalidSignatures) checkSignatures(files())
        document.prepared = files().write()
      },
      renderBegin() {
        files()
        isRendering = true
        return { hostVersion: 1 }
      },
      prepareAsset({ key }: { readonly key: string }) {
        needRendering()
        announced = (bytes) => {
          // A new map, as documents made earlier still hold the old one. Names are in lower case
          // because readFont looks them up that way.
          fonts = new Map(fonts).set(key.toLowerCase(), bytes)
          // The key knows only the number of fonts, so it wouldn't notice a font that replaces
          // another of the same name.
          drawn = undefined
        }
        return { extensionVersion: 1 }
      },
      render,
      renderEnd() {
        isRendering = false
        announced = undefined
        files().dropOverlays()
        // Asked before the map is emptied: documents drawn with these fonts must not serve a later
        // rendering without them.
        if (fonts.size) drawn = undefined
        fonts = new Map()
      },
      decodeTiffPage({ path, page = 0 }: PartRequest & { readonly page?: number }) {
        const decoded = decodeTiffPage(files().read(path), page)
        // The picture goes out as prepared bytes, and the answer itself carries only the data of
        // the page.
        document.prepared = decoded.png
        return decoded.page
      },
    },
  }
  return document
}

function limitsOf(options: object): Partial<OfdLimits> {
  // Keeps the names that are known limits with a positive number; 0, negative and unreadable
  // values count as not given, while "200" as text is accepted.
  const names = Object.keys(usualLimits).filter((name) => Number((options as Record<string, unknown>)[name]) > 0)
  return Object.fromEntries(names.map((name) => [name, Number((options as Record<string, unknown>)[name])]))
}

/** A signature that the file brought along broken stays as it is; changes must not break any. */
function checkSignatures(files: OfdPackage): void {
  // A package without changes passes, whatever state its signatures are in, and so does one
  // without the main part that would list them.
  if (!files.isDirty || !files.has('OFD.xml')) return
  const parts = documentBodies(files).flatMap((body) => signatureParts(files, body))
  if (parts.every((part) => isSignatureKept(files, part))) return
  throw new KernelFailure('InvalidSignature', 'These changes would break the electronic signature of this document.')
}
