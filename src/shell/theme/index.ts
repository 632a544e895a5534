export { ThemeProvider } from './ThemeProvider'
export { ThemeToggle } from './ThemeToggle'
