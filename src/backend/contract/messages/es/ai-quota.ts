import type { TranslationOf } from '../catalog.ts'
import type { aiQuota as english } from '../en/ai-quota.ts'

export const aiQuota: TranslationOf<typeof english> = {
  'aiQuota.toast.action': 'Ver créditos',
  'aiQuota.toast.message': 'Recibirás nuevos el {reset}. Tus agentes siguen trabajando como antes.',
  'aiQuota.toast.messageNoDate': 'Tus agentes siguen trabajando como antes.',
  'aiQuota.toast.title': 'Has gastado tus créditos de IA',
}
