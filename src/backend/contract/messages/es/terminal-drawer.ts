import type { TranslationOf } from '../catalog.ts'
import type { terminalDrawer as english } from '../en/terminal-drawer.ts'

export const terminalDrawer: TranslationOf<typeof english> = {
  'terminalDrawer.hide': 'Ocultar las terminales',
  'terminalDrawer.maximize': 'Maximizar las terminales',
  'terminalDrawer.region': 'Terminales',
  'terminalDrawer.resize': 'Cambiar el tamaño de las terminales',
  'terminalDrawer.restore': 'Restaurar las terminales',
}
