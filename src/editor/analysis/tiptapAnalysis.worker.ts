/*
 * Keeps one document copy per worker and applies incoming changes to it.
 */
import { handleRequests } from './analysisClient'
import { createIncrementalAnalyzer } from './documentAnalysis'

handleRequests(createIncrementalAnalyzer())
