export { Dialog } from './Dialog'
export {
  Menu,
  MenuCheckItem,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuSub,
} from './Menu'
export { Popover } from './Popover'
