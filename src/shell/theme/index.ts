export { SkinPicker } from './SkinPicker'
export { ThemeProvider } from './ThemeProvider'
export { ThemeToggle } from './ThemeToggle'
