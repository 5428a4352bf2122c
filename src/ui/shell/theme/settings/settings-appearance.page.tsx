export { ThemeSettings as default } from './theme-settings.tsx'
