/** The only site whose articles can be imported. */
export const articleHost = 'mp.weixin.qq.com'

export function isArticleLink(link: string): boolean {
  const start = `https://${articleHost}/s`
  return link.startsWith(start) && /^[/?]/.test(link.slice(start.length))
}
