"""A Hermes whose gateway takes messages from the command line. Plugins import these modules by their names."""
