/*
 * Decides which origin public links start with and estimates whether guests can reach it. The
 * first usable value wins: the configured origin, the one from the build, the address of the page,
 * and finally none, which gives relative links. The configured origin is module state that the
 * site settings fill in, so links built before that use a later choice. The risk is judged from
 * the host name alone, without a request.
 */
import type { SiteSettings } from '@/api/records'
import { type TextKey, t } from '@/i18n'
import { normalizePublicOrigin, publicOriginHost } from '@/lib/webOrigin'
import type { SiteConfig } from './siteConfig'

/* The origin of public links, and whether guests can probably reach it. */

type PublicOriginSource = 'settings' | 'environment' | 'build' | 'current' | 'relative'
/**
 * 'verify' and 'none' both mean that the host shows no known obstacle. 'verify' is used if the
 * origin was not set explicitly.
 */
type PublicOriginRisk = 'protected-gateway' | 'localhost' | 'private-network' | 'verify' | 'none'

export interface PublicOriginInfo {
  /** Empty: links are relative. */
  origin: string
  source: PublicOriginSource
  usesCurrentOrigin: boolean
  isLikelyProtectedGateway: boolean
  /** Whether to recommend testing a link without signing in. */
  requiresAnonymousCheck: boolean
  risk: PublicOriginRisk
}

type ConfiguredSource = SiteSettings['site_public_web_origin_source'] | null

const sourceLabels: Record<PublicOriginSource, TextKey> = {
  settings: 'publicAddress.administratorSetting',
  environment: 'publicAddress.containerEnvironmentVariable',
  build: 'publicAddress.frontEndBuildSetting',
  current: 'publicAddress.addressInUse',
  relative: 'publicAddress.relativeAddress',
}

/**
 * Shared by 'verify' and 'none', since even a configured address has not been tested.
 */
const unverified = {
  label: 'publicAddress.publicAddressNotVerified',
  message: 'publicAddress.unverified',
} as const

const riskTexts: Record<PublicOriginRisk, { label: TextKey; message: TextKey }> = {
  'protected-gateway': {
    label: 'publicAddress.needsSignIn',
    message: 'publicAddress.needsSignInHint',
  },
  localhost: {
    label: 'publicAddress.localOnly',
    message: 'publicAddress.localOnlyHint',
  },
  'private-network': {
    label: 'publicAddress.internalOnly',
    message: 'publicAddress.internalOnlyHint',
  },
  verify: unverified,
  none: unverified,
}

let configuredOrigin: { origin: string; source: ConfiguredSource } = { origin: '', source: null }

export function applyPublicWebOrigin(site: Pick<SiteConfig, 'publicWebOrigin' | 'publicWebOriginSource'>): void {
  setConfiguredPublicOrigin(site.publicWebOrigin, site.publicWebOriginSource)
}

function setConfiguredPublicOrigin(origin: string | null | undefined, source?: ConfiguredSource): void {
  configuredOrigin = { origin: normalizePublicOrigin(origin), source: source ?? null }
}

/**
 * Specific findings come first. `needsCheck` matters only if none applies, so a configured
 * localhost is still reported.
 */
function classifyPublicOriginRisk(origin: string, needsCheck: boolean): PublicOriginRisk {
  if (isProtectedGatewayHost(origin)) return 'protected-gateway'
  if (isLoopbackHost(origin)) return 'localhost'
  if (isPrivateNetworkHost(origin)) return 'private-network'
  return needsCheck ? 'verify' : 'none'
}

function isProtectedGatewayHost(value: string): boolean {
  const host = publicOriginHost(value)
  // An empty setting must be skipped, because `includes('')` is true for any host. The dot in the
  // comparison keeps similar names out: for 'gw.test', 'a.gw.test' matches but 'agw.test' doesn't.
  const domain: string = import.meta.env.SORNA_GATEWAY_DOMAIN ?? ''
  const name: string = import.meta.env.SORNA_GATEWAY_NAME ?? ''
  const isInDomain = domain !== '' && (host === domain || host.endsWith(`.${domain}`))
  return isInDomain || (name !== '' && host.includes(name))
}

function isPrivateNetworkHost(value: string): boolean {
  const host = publicOriginHost(value)
  if (!host || isLoopbackHost(value)) return false
  if (/\.(?:local|lan|internal)$/.test(host)) return true
  // A colon occurs only in IPv6 hosts. Without this test, a domain name that begins with 'fd'
  // would count as a private address.
  if (host.includes(':')) return /^(?:fc|fd|fe80:)/.test(host)
  // The value -1 fits none of the ranges, so ordinary names end up as not private. Of the 172
  // addresses, 172.16 to 172.31 are private: 172.20 matches, 172.32 doesn't.
  const [first = -1, second = -1] = parseIpv4(host) ?? []
  return (
    first === 10 ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 169 && second === 254)
  )
}

function parseIpv4(host: string): number[] | undefined {
  // 256 marks a part that is not a number and fails the range check below, just like a real 300.
  // Names and addresses without exactly four parts give undefined.
  const numbers = host.split('.').map((part) => (/^\d{1,3}$/.test(part) ? Number(part) : 256))
  return numbers.length === 4 && numbers.every((number) => number <= 255) ? numbers : undefined
}

function isLoopbackHost(value: string): boolean {
  const host = publicOriginHost(value)
  // The whole 127 block is loopback, not just 127.0.0.1.
  return host === 'localhost' || host.endsWith('.localhost') || host === '::1' || parseIpv4(host)?.[0] === 127
}

/** Overrides of the detected values. An empty text is an override, too. */
interface PublicOriginOptions {
  runtimeOrigin?: string
  /**
   * Here null is an override as well; undefined takes the configured source.
   */
  runtimeSource?: ConfiguredSource
  buildOrigin?: string
  currentOrigin?: string
}

/**
 * Values are normalized before the test, so one that normalizes to an empty text falls through to
 * the next candidate.
 */
export function resolvePublicOrigin(options: PublicOriginOptions = {}): PublicOriginInfo {
  const runtimeOrigin = normalizePublicOrigin(options.runtimeOrigin ?? configuredOrigin.origin)
  const source = options.runtimeSource === undefined ? configuredOrigin.source : options.runtimeSource
  if (runtimeOrigin) return buildPublicOriginInfo(runtimeOrigin, configuredOriginSource(source), false, false)
  const buildOrigin = normalizePublicOrigin(options.buildOrigin ?? import.meta.env.SORNA_PUBLIC_ORIGIN)
  if (buildOrigin) return buildPublicOriginInfo(buildOrigin, 'build', false, false)
  // Outside a browser there is no `location`, and links become relative.
  const pageOrigin = typeof window === 'undefined' ? '' : location.origin
  const currentOrigin = normalizePublicOrigin(options.currentOrigin ?? pageOrigin)
  if (currentOrigin) return buildPublicOriginInfo(currentOrigin, 'current', true, true)
  return buildPublicOriginInfo('', 'relative', false, true)
}

/**
 * An origin whose source is unknown is shown as set by the administrator.
 */
function configuredOriginSource(source: string | null | undefined): 'environment' | 'settings' {
  return source === 'environment' ? 'environment' : 'settings'
}

function buildPublicOriginInfo(
  origin: string,
  source: PublicOriginSource,
  usesCurrentOrigin: boolean,
  needsCheck: boolean,
): PublicOriginInfo {
  const risk = classifyPublicOriginRisk(origin, needsCheck)
  return {
    origin,
    source,
    usesCurrentOrigin,
    isLikelyProtectedGateway: risk === 'protected-gateway',
    requiresAnonymousCheck: risk !== 'none',
    risk,
  }
}

/**
 * Accepts paths with or without a leading slash: 's/1' becomes '/s/1' after the origin, and
 * exactly that if the origin is empty.
 */
export function buildPublicLink(path: string, options?: PublicOriginOptions): string {
  return getPublicOrigin(options) + (path.startsWith('/') ? path : `/${path}`)
}

const getPublicOrigin = (options?: PublicOriginOptions) => resolvePublicOrigin(options).origin

/**
 * The fallback covers a source that the types don't know at run time.
 */
export const publicOriginSourceLabel = (source: PublicOriginSource) => t(sourceLabels[source] ?? sourceLabels.relative)

export function publicOriginRiskText({ risk }: Pick<PublicOriginInfo, 'risk'>): { label: string; message: string } {
  const { label, message } = riskTexts[risk]
  return { label: t(label), message: t(message) }
}
