/** The parts of the app that a control may lead to only once they are there. */
type Feature = 'crewReports';

/** What this build offers; a control that leads only to something missing isn't drawn. */
export const features: Readonly<Record<Feature, boolean>> = {
  crewReports: false,
};
