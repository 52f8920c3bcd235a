export { type NewPart, PackageEditor } from '@/ooxml'
