export {
  type WorkbookCoauthoringOptions,
  WorkbookCoauthoringSession,
  type WorkbookTransaction,
} from './coauthoring-session'
