export { SkinPicker } from './SkinPicker'
export { type Skin, useSkin } from './skins'
export { ThemeProvider } from './ThemeProvider'
export { ThemeToggle } from './ThemeToggle'
