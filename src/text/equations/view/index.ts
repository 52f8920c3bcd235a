import './equations.css'

export { splitCenterGroupMath } from './center-group'
