export interface FeatureFlag {
  id: string;
  name: string;
  description: string;
  default: boolean;
}

/** Every flag there is. A flag that isn't stored in the settings has its default. */
export const FEATURE_FLAGS: readonly FeatureFlag[] = [
  {
    id: 'exampleFlag',
    name: 'Example flag',
    description: 'Placeholder with no behavior behind it',
    default: false,
  },
];
