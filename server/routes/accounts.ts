import type { RouteFamily } from '../services'

export const accountRoutes: RouteFamily = (app) => {
  app.get('/health-account', () => ({ status: 'ok' }))
}
