import { silenceLogs } from '../main/core/log.ts';

silenceLogs();
