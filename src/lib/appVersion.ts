/** The client's own version, without a leading "v". */
export { version as APP_VERSION } from '@/../package.json'
