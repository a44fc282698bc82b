// First: the paths are fixed when their module loads.
import './unit-home.ts';
import { silenceLogs } from '../main/core/log.ts';
import { openNetwork } from '../main/core/network/net-fetch.ts';

silenceLogs();
openNetwork({ secureDns: false });
