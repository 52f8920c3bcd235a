import { type OfficeVbaProject, readOfficeVbaProject } from '../compound/vba-project'
import { OpenXmlPackage } from './open-package'

/** MIME types of the formats that may hold macros, by file extension. */
export const OFFICE_MACRO_ENABLED_MIME_TYPES = {
  docm: 'application/vnd.ms-word.document.macroEnabled.12',
  dotm: 'application/vnd.ms-word.template.macroEnabled.12',
  xlsm: 'application/vnd.ms-excel.sheet.macroEnabled.12',
  xltm: 'application/vnd.ms-excel.template.macroEnabled.12',
  pptm: 'application/vnd.ms-powerpoint.presentation.macroEnabled.12',
  potm: 'application/vnd.ms-powerpoint.template.macroEnabled.12',
  ppsm: 'application/vnd.ms-powerpoint.slideshow.macroEnabled.12',
} as const

export type OfficeMacroEnabledExtension = keyof typeof OFFICE_MACRO_ENABLED_MIME_TYPES

/** What the main part of a package says that it is, in lower case. */
const EXTENSIONS_BY_CONTENT_TYPE: Readonly<Record<string, OfficeMacroEnabledExtension>> = {
  'application/vnd.ms-word.document.macroenabled.main+xml': 'docm',
  'application/vnd.ms-word.template.macroenabledtemplate.main+xml': 'dotm',
  'application/vnd.ms-excel.sheet.macroenabled.main+xml': 'xlsm',
  'application/vnd.ms-excel.template.macroenabled.main+xml': 'xltm',
  'application/vnd.ms-powerpoint.presentation.macroenabled.main+xml': 'pptm',
  'application/vnd.ms-powerpoint.template.macroenabled.main+xml': 'potm',
  'application/vnd.ms-powerpoint.slideshow.macroenabled.main+xml': 'ppsm',
}

export interface OfficeMacroInspection {
  readonly hasVbaProject: boolean
  /** The extension that fits the package, when that is one of a macro-enabled format. */
  readonly extension?: OfficeMacroEnabledExtension
  readonly project?: OfficeVbaProject
  /** Why a project that is there can't be read. */
  readonly error?: string
}

/** Finds and reads the macros of an office package. It fails only where the package itself can't be read. */
export function inspectOfficePackageMacros(source: OpenXmlPackage | Uint8Array): OfficeMacroInspection {
  const document = source instanceof Uint8Array ? new OpenXmlPackage(source) : source
  const main = document.mainPart
  if (main === undefined) return { hasVbaProject: false }
  const extension = officeMacroEnabledExtension(document.contentType(main))
  const found = extension ? { extension } : {}
  const part = document.relatedPart(main, 'vbaProject')
  if (part === undefined) return { ...found, hasVbaProject: false }
  return { ...found, hasVbaProject: true, ...inspectOfficeVbaProject(() => document.get(part)!.bytes()) }
}

/** The macros of the part that holds them, or why they can't be read. */
export function inspectOfficeVbaProject(read: () => Uint8Array): Pick<OfficeMacroInspection, 'project' | 'error'> {
  try {
    return { project: readOfficeVbaProject(read()) }
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) }
  }
}

/** The macro-enabled format whose main part has this content type. */
export function officeMacroEnabledExtension(contentType: string): OfficeMacroEnabledExtension | undefined {
  const key = contentType.toLowerCase()
  return Object.hasOwn(EXTENSIONS_BY_CONTENT_TYPE, key) ? EXTENSIONS_BY_CONTENT_TYPE[key] : undefined
}

export function officeMacroEnabledExtensionForMimeType(mimeType: string): OfficeMacroEnabledExtension | undefined {
  const extensions = Object.keys(OFFICE_MACRO_ENABLED_MIME_TYPES) as OfficeMacroEnabledExtension[]
  return extensions.find((name) => OFFICE_MACRO_ENABLED_MIME_TYPES[name].toLowerCase() === mimeType.toLowerCase())
}

/** The MIME type of a package by its list of content types; the fallback unless that names a macro-enabled format. */
export function officePackageMimeType(contentTypes: string | undefined, fallback: string): string {
  for (const [, doubleQuoted, singleQuoted] of (contentTypes ?? '').matchAll(
    /\bContentType\s*=\s*(?:"([^"]*)"|'([^']*)')/g,
  )) {
    const extension = officeMacroEnabledExtension(doubleQuoted ?? singleQuoted ?? '')
    if (extension) return OFFICE_MACRO_ENABLED_MIME_TYPES[extension]
  }
  return fallback
}

/** The same for the bytes of a package; the fallback also when they are none. */
export function officePackageBytesMimeType(bytes: Uint8Array, fallback: string): string {
  try {
    return officePackageMimeType(new OpenXmlPackage(bytes).load('[Content_Types].xml'), fallback)
  } catch {
    return fallback
  }
}
