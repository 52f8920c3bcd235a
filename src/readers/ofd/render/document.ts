import type { OfdAttachment } from '../package/editor'
import type { XmlElementRecord } from '../package/markup'

export interface OfdAction {
  readonly type: string
  /** "DO": the document opens; "PO", "PC": the page opens or closes. */
  readonly event: string
  readonly parameters: XmlElementRecord
}

export interface OfdOutlineItem {
  readonly title: string
  readonly actions: readonly OfdAction[]
  readonly expanded: boolean
  readonly children: readonly OfdOutlineItem[]
}

/** What the document allows, and when. */
export interface OfdPolicy {
  readonly validPeriod: { readonly start?: string; readonly end?: string }
  readonly print: { readonly allowed: boolean; readonly copies?: number }
  readonly [operation: string]: unknown
}

export interface OfdDocumentPart {
  readonly policy: OfdPolicy
  readonly view: { readonly zoom?: number; readonly hideToolbar?: boolean; readonly [preference: string]: unknown }
  readonly actions: readonly OfdAction[]
  readonly outlineItems: readonly OfdOutlineItem[]
  readonly bookmarks: readonly XmlElementRecord[]
  readonly attachments: readonly OfdAttachment[]
  readonly info: Readonly<Record<string, string>>
}

/** A piece of text where it stands, in millimetres; `y` is its baseline. */
export interface OfdTextRun {
  readonly text: string
  readonly x: number
  readonly y: number
  readonly end: number
  readonly size: number
  /** The line of the page's text that it belongs to, from 0. */
  readonly line?: number
  /** A blank stands before it in that line. */
  readonly isApart?: boolean
}

export interface OfdHotspot {
  /** SVG path data. */
  readonly region: string
  readonly transform: readonly number[]
  readonly actions: readonly OfdAction[]
}

/** A page whose size is known. */
export interface OfdPageInfo {
  readonly id: string
  /** 0 where absent. */
  readonly documentIndex?: number
  /** Its label in the list of pages. */
  readonly name: string
  /** CSS pixels at 100 %. */
  readonly width: number
  readonly height: number
  /** Of the page's box, in millimetres; 0 0 where absent. */
  readonly origin?: { readonly x: number; readonly y: number }
}

export interface OfdPage extends OfdPageInfo {
  readonly svg: string
  readonly text: string
  readonly runs: readonly OfdTextRun[]
  readonly hotspots: readonly OfdHotspot[]
  readonly actions: readonly OfdAction[]
}

export interface OfdDiagnostic {
  readonly code: string
  readonly message: string
}

export interface OfdDocument<Page extends OfdPageInfo = OfdPage> {
  readonly format: 'ofd'
  readonly documents: readonly OfdDocumentPart[]
  readonly pages: readonly Page[]
  /** Each kind once. */
  readonly diagnostics: readonly OfdDiagnostic[]
  /** Once all pages have been read. */
  readonly markdown?: string
}

export const pixelsPerMillimetre = 96 / 25.4
