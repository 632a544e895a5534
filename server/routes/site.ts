import type { RouteFamily } from '../services'

export const siteRoutes: RouteFamily = (app) => {
  app.get('/health-site', () => ({ status: 'ok' }))
}
