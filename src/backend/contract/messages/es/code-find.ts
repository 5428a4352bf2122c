/*
 * Provides the Spanish texts of a find bar: its buttons, its visible counter and the longer
 * phrases for assistive technology. The spoken phrases are built around a label and the query, so
 * they must still read well once those are filled in.
 */
import type { TranslationOf } from '../catalog.ts'
import type { codeFind as english } from '../en/code-find.ts'

/**
 * With label "3 de 12" and query foo, the phrase without a current match reads "3 de 12 para
 * «foo»". The guillemets belong to the text, so the query goes in bare. The limit-note entry puts
 * its own full stop after {text}, so a text that already ends in one would show two.
 */
export const codeFind: TranslationOf<typeof english> = {
  'codeFind.aria.currentMatch': '{lineText}, {label} para «{query}», en {line}:{column}',
  'codeFind.aria.noCurrent': '{label} para «{query}»',
  'codeFind.aria.noResultsEmpty': 'No se han encontrado resultados',
  'codeFind.aria.noResultsFor': 'No se han encontrado resultados para «{query}»',
  'codeFind.aria.withLimitNote': '{text}. {note}',
  'codeFind.close': 'Cerrar la búsqueda (Esc)',
  'codeFind.count': '{current} de {total}',
  'codeFind.countLimit': 'más de {limit}',
  'codeFind.invalidRegex': 'Expresión regular no válida: {message}',
  'codeFind.label': 'Buscar en esta vista',
  'codeFind.limitTooltip': 'Solo se cuentan y resaltan los primeros {limit} resultados.',
  'codeFind.loadRest': 'Cargar el resto',
  'codeFind.matchCase': 'Distinguir mayúsculas ({shortcut})',
  'codeFind.next': 'Coincidencia siguiente ({shortcut})',
  'codeFind.noResults': 'Sin resultados',
  'codeFind.onlyInChanges': 'Solo en los cambios ({shortcut})',
  'codeFind.partialFile': 'Se ha buscado en la primera parte de este archivo',
  'codeFind.placeholder': 'Buscar',
  'codeFind.previous': 'Coincidencia anterior ({shortcut})',
  'codeFind.regex': 'Usar una expresión regular ({shortcut})',
  'codeFind.wholeWord': 'Solo palabras completas ({shortcut})',
}
