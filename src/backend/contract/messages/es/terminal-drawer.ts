/*
 * Labels the terminal drawer and its controls in Spanish, using the plural throughout because the
 * drawer is described as holding several terminals.
 */
import type { TranslationOf } from '../catalog.ts'
import type { terminalDrawer as english } from '../en/terminal-drawer.ts'

export const terminalDrawer: TranslationOf<typeof english> = {
  'terminalDrawer.hide': 'Ocultar los terminales',
  'terminalDrawer.maximize': 'Maximizar los terminales',
  'terminalDrawer.region': 'Terminales',
  'terminalDrawer.resize': 'Cambiar el tamaño de los terminales',
  'terminalDrawer.restore': 'Restaurar los terminales',
}
