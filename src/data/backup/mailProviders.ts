/**
 * Holds the outgoing mail servers of well-known providers, with the port, encryption and kind of
 * password each one needs. getMailProviders joins the two lists into a new array without changing
 * them: 'zh-CN' starts with QQ, 'en' with Gmail.
 */
interface Provider {
  name: string
  host: string
  /**
   * Text for display, not a number: Gmail has '465 / 587', and its tls is 'tlsDepends' because
   * encryption differs between the two.
   */
  port: string
  tls: 'tlsOn' | 'tlsOff' | 'tlsDepends'
  password: 'passAuthCodeQQ' | 'passAuthCode163' | 'passClientPass' | 'passAppPassword'
}

const chinese: readonly Provider[] = [
  { name: 'QQ', host: 'smtp.qq.com', port: '465', tls: 'tlsOn', password: 'passAuthCodeQQ' },
  { name: '163', host: 'smtp.163.com', port: '465', tls: 'tlsOn', password: 'passAuthCode163' },
  { name: '126', host: 'smtp.126.com', port: '465', tls: 'tlsOn', password: 'passAuthCode163' },
  { name: 'exmail', host: 'smtp.exmail.qq.com', port: '465', tls: 'tlsOn', password: 'passClientPass' },
]

const international: readonly Provider[] = [
  { name: 'Gmail', host: 'smtp.gmail.com', port: '465 / 587', tls: 'tlsDepends', password: 'passAppPassword' },
  { name: 'Outlook', host: 'smtp-mail.outlook.com', port: '587', tls: 'tlsOff', password: 'passAppPassword' },
  { name: 'Yahoo', host: 'smtp.mail.yahoo.com', port: '465', tls: 'tlsOn', password: 'passAppPassword' },
]

/** Sorted by language: Chinese providers come first in Chinese. */
export function getMailProviders(language: string): readonly Provider[] {
  return language.toLowerCase().startsWith('zh') ? [...chinese, ...international] : [...international, ...chinese]
}
