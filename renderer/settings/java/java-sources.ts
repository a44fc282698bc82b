import type { JavaSource } from '../../../bridge/records/java.ts';
import { m } from '../../messages/messages.ts';

/** Makers of Java keep their names in every language. */
const NAMES = { mojang: 'Mojang', temurin: 'Temurin', zulu: 'Zulu' };

export function javaSourceName(source: JavaSource): string {
  return source === 'auto' ? m.settings_java_source_auto() : NAMES[source];
}

/** In the order in which they are offered. */
export const JAVA_SOURCES = [
  { source: 'auto', description: m.settings_java_source_auto_desc },
  { source: 'mojang', description: m.settings_java_source_mojang_desc },
  { source: 'temurin', description: m.settings_java_source_temurin_desc },
  { source: 'zulu', description: m.settings_java_source_zulu_desc },
] as const satisfies readonly { source: JavaSource; description: () => string }[];
